/** Builds the title of a room from hashed room names, hex-encoded member ids and profiles that are loaded later. */
import { shallowReactive } from "vue";
import { useAuthStore } from "#entities/auth/index";
import { addressFromMatrixId, humanizeHexIds, looksLikeHashName } from "#entities/chat/messages/index";
import { PROFILE_AVATAR, useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { useUserStore } from "#entities/platform/profiles/index";
import { useTranslator } from "#shared/i18n/index";
import { hexEncodeName } from "#entities/platform/hexName";

/** Rooms for which no title could be loaded. */
const untitled = shallowReactive(new Set<string>());

/** Shows a generic title for these rooms until a real one is known. */
export const stopWaitingForTitles = (roomIds: string[]) => roomIds.forEach((id) => untitled.add(id));

const MAX_NAMES = 3;

/** The address of the other person in a chat of two, if it is known. */
export function peerOf(room: DisplayRoom): string | undefined {
  if (room.isGroup) return undefined;
  if (room.avatar?.startsWith(PROFILE_AVATAR)) return room.avatar.slice(PROFILE_AVATAR.length);
  return othersIn(room)[0];
}

/** The addresses of joined and invited members without the user. */
export function othersIn({ members, invitedMembers = [] }: DisplayRoom): string[] {
  const own = hexEncodeName(useAuthStore().address ?? "");
  const others = [...members, ...invitedMembers].filter((member) => member !== own);
  return others.map(addressFromMatrixId);
}

/** The person's name. With `mayWait`, undefined while a readable one may still be loaded. */
function nameOf(address: string, mayWait: boolean): string | undefined {
  const chat = useChatStore();
  const alias = chat.getLocalAlias(address);
  if (alias) return alias;
  const name = chat.getDisplayName(address);
  // without a profile there is no name to wait for
  return mayWait && looksLikeHashName(name) && !useUserStore().hasNoProfile(address) ? undefined : name;
}

function memberNames(room: DisplayRoom): string {
  const peer = peerOf(room);
  const people = peer ? [peer] : othersIn(room);
  const names = people.map((address) => nameOf(address, !untitled.has(room.id))).filter(Boolean);
  return names.slice(0, MAX_NAMES).join(", ") + (names.length > MAX_NAMES ? "..." : "");
}

/**
 * The title of a room. Empty while no readable one is known: show a placeholder then. Reactive, so read it in a template or
 * in `computed`.
 */
export function roomTitle(room: DisplayRoom): string {
  if (room.isGroup && room.name.startsWith("@")) return room.name.slice(1);
  const isNamedGroup = room.isGroup && !looksLikeHashName(room.name);
  const names = isNamedGroup ? "" : memberNames(room);
  if (names) return names;
  const ownName = humanizeHexIds(room.name);
  if (!looksLikeHashName(ownName)) return ownName;
  return untitled.has(room.id)
    ? `${useTranslator().t("common.encryptedChat")} #${room.id.slice(1, 5).toUpperCase()}`
    : "";
}
