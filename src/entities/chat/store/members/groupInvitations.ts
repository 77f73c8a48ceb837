/**
 * Invites people to a group one by one in the background, since servers take more than a minute for many of them. The list
 * of those who are left is stored, and continued after a reload.
 */
import { ConnectionError, HTTPError } from "matrix-js-sdk";
import { retryWhileUnavailable, retryDelayOf } from "#entities/chat/matrix/index";
import { userIdOf } from "#entities/chat/messages/index";
import { accountHexId } from "#entities/chat/identifiers";
import { hexEncodeName } from "#entities/platform/hexName";
import { sleep } from "#shared/lib/async/timeout";
import { membersOf } from "../clientRoom";
import { roomOf } from "../rooms/roomMirror";
import { changeRoom } from "../rooms/writeRooms";
import type { ChatState } from "../state";
import { pendingInvitesOf, sendInvitation } from "./pendingInvites";
import { isBannedFromRoom } from "./roomAccess";

/** People by chain address. */
export interface GroupInvitations {
  waiting: readonly string[];
  /** The server has rejected their invitation. */
  refused: readonly string[];
  /** The length of `waiting` at first. */
  total: number;
}

const KEY_PREFIX = "invitations ";
/** Servers limit the invitations for each person. If one has to wait longer than this, the next person is invited first. */
const MAX_RETRY_DELAY_MS = 10_000;
const CHECK_INTERVAL_MS = 1000;

/** Deletes the record when it is undefined, or has nobody left. */
async function saveInvitations(state: ChatState, roomId: string, record?: GroupInvitations): Promise<void> {
  const invitations = record && record.waiting.length + record.refused.length ? record : undefined;
  if (invitations) state.members.groupInvitations.set(roomId, invitations);
  else state.members.groupInvitations.delete(roomId);
  const table = state.chatDbKitRef.value?.db.syncState;
  try {
    await (invitations
      ? table?.put({ key: KEY_PREFIX + roomId, value: invitations })
      : table?.delete(KEY_PREFIX + roomId));
  } catch (error) {
    console.warn("[chat-store] invitations could not be stored:", error);
  }
}

/** Hex names of people who will soon be in the room: messages are encrypted for them already. */
export function expectedMembers(state: ChatState, roomId: string): string[] {
  const waiting = state.members.groupInvitations.get(roomId)?.waiting ?? [];
  const ids = waiting.map((address) => hexEncodeName(address).toLowerCase());
  return [...new Set([...ids, ...pendingInvitesOf(state, roomId)])];
}

/** Resolves to whether the person is now in the room or invited to it, or to the milliseconds after which to try again. */
async function invite(state: ChatState, roomId: string, address: string): Promise<boolean | number> {
  const { service, closeSignal } = state;
  const userId = userIdOf(address);
  const isInRoom = () => {
    const room = service.getRoom(roomId);
    const member = room && membersOf(room).all.find((one) => one.userId === userId);
    return ["join", "invite"].includes(member?.membership ?? "");
  };
  if (isInRoom()) return true;
  const request = async () => {
    if (!service.client) throw new ConnectionError("not connected");
    await sendInvitation(state, roomId, userId);
  };
  try {
    await retryWhileUnavailable(request, closeSignal, MAX_RETRY_DELAY_MS);
    return true;
  } catch (error) {
    closeSignal.throwIfAborted();
    const retryDelay = retryDelayOf(error);
    if (retryDelay) return retryDelay;
    console.warn("[chat-store] invitation refused:", error);
    return isInRoom();
  }
}

async function inviteWaiting(state: ChatState, roomId: string): Promise<void> {
  if (state.members.invitingRoomIds.has(roomId)) return;
  state.members.invitingRoomIds.add(roomId);
  const dueTimes = new Map<string, number>();
  const dueAt = (address: string) => dueTimes.get(address) ?? 0;
  try {
    for (;;) {
      const people = state.members.groupInvitations.get(roomId)?.waiting ?? [];
      const [address] = [...people].sort((one, other) => dueAt(one) - dueAt(other));
      if (!address) return;
      if (dueAt(address) > Date.now()) {
        await sleep(CHECK_INTERVAL_MS, state.closeSignal); // more people may be added in the meantime
        continue;
      }
      const outcome = await invite(state, roomId, address);
      if (typeof outcome === "number") {
        dueTimes.set(address, Date.now() + outcome);
        continue;
      }
      const current = state.members.groupInvitations.get(roomId);
      if (!current) return; // the account has left the room
      const waiting = current.waiting.filter((one) => one !== address);
      await saveInvitations(state, roomId, {
        ...current,
        waiting,
        refused: outcome ? current.refused : [...current.refused, address],
      });
    }
  } catch (error) {
    if (!state.closeSignal.aborted) console.warn("[chat-store] invitations stopped:", error);
  } finally {
    state.members.invitingRoomIds.delete(roomId);
  }
}

/** Resolves once the people are stored; `groupInvitations` has the progress. */
export async function invitePeople(state: ChatState, roomId: string, people: readonly string[]): Promise<void> {
  await state.members.invitationsLoaded.value;
  const { waiting = [], refused = [] } = state.members.groupInvitations.get(roomId) ?? {};
  const all = [...new Set([...waiting, ...people])];
  if (!all.length) return;
  const stillRefused = refused.filter((address) => !people.includes(address));
  await saveInvitations(state, roomId, { waiting: all, refused: stillRefused, total: all.length });
  void inviteWaiting(state, roomId);
}

export const retryRefusedInvitations = (state: ChatState, roomId: string): Promise<void> =>
  invitePeople(state, roomId, state.members.groupInvitations.get(roomId)?.refused ?? []);

/** Called when the user has closed the list of people who could not be invited. */
export async function dismissRefusedInvitations(state: ChatState, roomId: string): Promise<void> {
  const invitations = state.members.groupInvitations.get(roomId);
  if (invitations) await saveInvitations(state, roomId, { ...invitations, refused: [] });
}

/** Called when the account leaves the room or deletes it. */
export async function dropInvitations(state: ChatState, roomId: string): Promise<void> {
  if (state.members.groupInvitations.has(roomId)) await saveInvitations(state, roomId);
}

/** Loads the lists that an earlier page has stored. Starts before any message is sent, since `expectedMembers` needs them. */
export function loadInvitations({ members, chatDbKitRef }: ChatState): void {
  const load = async () => {
    const rows = await chatDbKitRef.value?.db.syncState.where("key").startsWith(KEY_PREFIX).toArray();
    for (const { key, value } of rows ?? [])
      members.groupInvitations.set(key.slice(KEY_PREFIX.length), value as GroupInvitations);
  };
  members.invitationsLoaded.value = load().catch((error: unknown) =>
    console.warn("[chat-store] invitations not loaded:", error),
  );
}

/** Sends the invitations that an earlier page has not sent, except for groups that the account has left since. */
export async function resumeInvitations(state: ChatState): Promise<void> {
  await state.members.invitationsLoaded.value;
  for (const roomId of state.members.groupInvitations.keys()) {
    const hasLeft = ["leave", "ban"].includes(state.service.getRoom(roomId)?.getMyMembership() ?? "");
    void (hasLeft ? dropInvitations(state, roomId) : inviteWaiting(state, roomId));
  }
}

/** Invites one person at once, or in the background when the server's rate limit has been reached. */
export async function inviteMember(state: ChatState, roomId: string, address: string): Promise<boolean> {
  const userId = userIdOf(address);
  if (isBannedFromRoom(state, roomId, userId)) {
    console.warn("[chat-store] inviteMember blocked: target is banned from room");
    return false;
  }
  try {
    await sendInvitation(state, roomId, userId);
  } catch (error) {
    console.warn("[chat-store] inviteMember error:", error);
    if (!(error instanceof HTTPError && error.isRateLimitError())) return false;
    await invitePeople(state, roomId, [address]);
    return true;
  }
  const { members = [], invitedMembers = [] } = roomOf(state, roomId) ?? {};
  const hexId = accountHexId(userId);
  if (![...members, ...invitedMembers].includes(hexId))
    changeRoom(state, roomId, { invitedMembers: [...invitedMembers, hexId] });
  const invitations = state.members.groupInvitations.get(roomId);
  if (invitations?.refused.includes(address)) {
    const refused = invitations.refused.filter((one) => one !== address);
    await saveInvitations(state, roomId, { ...invitations, refused });
  }
  return true;
}
