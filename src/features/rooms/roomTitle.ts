/** Rooms carry hashed names, members hex names, and profiles come late: here they become the title that people see. */
import { shallowReactive } from "vue";
import { useAuthStore } from "#entities/auth/index";
import { addressFromMatrixId, humanizeHexIds, looksLikeHashName } from "#entities/chat/messages/index";
import { PROFILE_AVATAR, useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { useUserStore } from "#entities/platform/profiles/index";
import { useTranslator } from "#shared/i18n/index";
import { hexEncodeName } from "#entities/platform/hexName";

/** Rooms whose title was asked for in vain. */
const untitled = shallowReactive(new Set<string>());

/** Gives these rooms a makeshift title, until a real one turns up. */
export const stopWaitingForTitles = (roomIds: string[]) => roomIds.forEach((id) => untitled.add(id));

const SHOWN_NAMES = 3;

/** For a conversation of two: the address of the other person, as far as it is known. */
export function peerOf(room: DisplayRoom): string | undefined {
  if (room.isGroup) return undefined;
  if (room.avatar?.startsWith(PROFILE_AVATAR)) return room.avatar.slice(PROFILE_AVATAR.length);
  return othersIn(room)[0];
}

/** The addresses of all who are in the room or invited, but for the user. */
export function othersIn({ members, invitedMembers = [] }: DisplayRoom): string[] {
  const own = hexEncodeName(useAuthStore().address ?? "");
  const others = [...members, ...invitedMembers].filter((member) => member !== own);
  return others.map(addressFromMatrixId);
}

function nameOf(address: string, isAwaited: boolean): string | undefined {
  const chat = useChatStore();
  const alias = chat.getLocalAlias(address);
  if (alias) return alias;
  const name = chat.getDisplayName(address);
  // who has no profile has no name that could still come
  return isAwaited && looksLikeHashName(name) && !useUserStore().hasNoProfile(address) ? undefined : name;
}

function memberNames(room: DisplayRoom): string {
  const peer = peerOf(room);
  const people = peer ? [peer] : othersIn(room);
  const names = people.map((address) => nameOf(address, !untitled.has(room.id))).filter(Boolean);
  return names.slice(0, SHOWN_NAMES).join(", ") + (names.length > SHOWN_NAMES ? "..." : "");
}

/**
 * The title of a room; empty as long as none is known that people can read: show a placeholder then. It is reactive, so
 * read it in a template or in `computed`.
 */
export function roomTitle(room: DisplayRoom): string {
  if (room.isGroup && room.name.startsWith("@")) return room.name.slice(1);
  const ownName = humanizeHexIds(room.name);
  const names = room.isGroup && !looksLikeHashName(room.name) ? "" : memberNames(room);
  if (names || !looksLikeHashName(ownName)) return names || ownName;
  return untitled.has(room.id)
    ? `${useTranslator().t("common.encryptedChat")} #${room.id.slice(1, 5).toUpperCase()}`
    : "";
}
