/**
 * Inviting many people takes a server more than a minute. So it goes on beside everything else, one by one, and after a
 * reload: who is left stands in the database.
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
  /** Those whom the server did not let in. */
  refused: readonly string[];
  /** How many there were at first. */
  total: number;
}

const PREFIX = "invitations ";
/** A server takes few invitations for each person, and the others needn't wait for that. */
const LONG_WAIT_MS = 10_000;
const CHECK_MS = 1000;

/** There is nothing to keep once nobody waits and nobody was refused. */
async function keep(state: ChatState, roomId: string, given?: GroupInvitations): Promise<void> {
  const invitations = given && given.waiting.length + given.refused.length ? given : undefined;
  if (invitations) state.members.groupInvitations.set(roomId, invitations);
  else state.members.groupInvitations.delete(roomId);
  const table = state.chatDbKitRef.value?.db.syncState;
  try {
    await (invitations ? table?.put({ key: PREFIX + roomId, value: invitations }) : table?.delete(PREFIX + roomId));
  } catch (error) {
    console.warn("[chat-store] invitations could not be stored:", error);
  }
}

/** Hex names of those who will be in the room soon: what is written in it now is for them too. */
export function expectedMembers(state: ChatState, roomId: string): string[] {
  const waiting = state.members.groupInvitations.get(roomId)?.waiting ?? [];
  const ids = waiting.map((address) => hexEncodeName(address).toLowerCase());
  return [...new Set([...ids, ...pendingInvitesOf(state, roomId)])];
}

/** Whether the person is in the room now or invited to it; or how long a pause the server wants before. */
async function invite(state: ChatState, roomId: string, address: string): Promise<boolean | number> {
  const { service, closeSignal } = state;
  const userId = userIdOf(address);
  const isThere = () => {
    const room = service.getRoom(roomId);
    const member = room && membersOf(room).all.find((one) => one.userId === userId);
    return ["join", "invite"].includes(member?.membership ?? "");
  };
  if (isThere()) return true;
  const request = async () => {
    if (!service.client) throw new ConnectionError("not connected");
    await sendInvitation(state, roomId, userId);
  };
  try {
    await retryWhileUnavailable(request, closeSignal, LONG_WAIT_MS);
    return true;
  } catch (error) {
    closeSignal.throwIfAborted();
    const pause = retryDelayOf(error);
    if (pause) return pause;
    console.warn("[chat-store] invitation refused:", error);
    return isThere();
  }
}

async function work(state: ChatState, roomId: string): Promise<void> {
  if (state.members.invitingRoomIds.has(roomId)) return;
  state.members.invitingRoomIds.add(roomId);
  const dueTimes = new Map<string, number>();
  const dueAt = (address: string) => dueTimes.get(address) ?? 0;
  try {
    for (;;) {
      const everybody = state.members.groupInvitations.get(roomId)?.waiting ?? [];
      const [address] = [...everybody].sort((one, other) => dueAt(one) - dueAt(other));
      if (!address) return;
      if (dueAt(address) > Date.now()) {
        await sleep(CHECK_MS, state.closeSignal); // somebody may be added meanwhile
        continue;
      }
      const outcome = await invite(state, roomId, address);
      if (typeof outcome === "number") {
        dueTimes.set(address, Date.now() + outcome);
        continue;
      }
      const now = state.members.groupInvitations.get(roomId);
      if (!now) return; // the account has left the room
      const waiting = now.waiting.filter((one) => one !== address);
      await keep(state, roomId, { ...now, waiting, refused: outcome ? now.refused : [...now.refused, address] });
    }
  } catch (error) {
    if (!state.closeSignal.aborted) console.warn("[chat-store] invitations stopped:", error);
  } finally {
    state.members.invitingRoomIds.delete(roomId);
  }
}

/** Resolves when the people are noted down; `groupInvitations` tells how far it is. */
export async function invitePeople(state: ChatState, roomId: string, people: readonly string[]): Promise<void> {
  await state.members.invitationsRead.value;
  const { waiting = [], refused = [] } = state.members.groupInvitations.get(roomId) ?? {};
  const all = [...new Set([...waiting, ...people])];
  if (!all.length) return;
  const others = refused.filter((address) => !people.includes(address));
  await keep(state, roomId, { waiting: all, refused: others, total: all.length });
  void work(state, roomId);
}

export const retryRefusedInvitations = (state: ChatState, roomId: string): Promise<void> =>
  invitePeople(state, roomId, state.members.groupInvitations.get(roomId)?.refused ?? []);

/** The user has read who could not be invited. */
export async function dismissRefusedInvitations(state: ChatState, roomId: string): Promise<void> {
  const invitations = state.members.groupInvitations.get(roomId);
  if (invitations) await keep(state, roomId, { ...invitations, refused: [] });
}

/** The account leaves the room, or ends it. */
export async function dropInvitations(state: ChatState, roomId: string): Promise<void> {
  if (state.members.groupInvitations.has(roomId)) await keep(state, roomId);
}

/** What an earlier page left undone, known before anything is sent. */
export function loadInvitations({ members, chatDbKitRef }: ChatState): void {
  const load = async () => {
    const rows = await chatDbKitRef.value?.db.syncState.where("key").startsWith(PREFIX).toArray();
    for (const { key, value } of rows ?? [])
      members.groupInvitations.set(key.slice(PREFIX.length), value as GroupInvitations);
  };
  members.invitationsRead.value = load().catch((error: unknown) =>
    console.warn("[chat-store] invitations not loaded:", error),
  );
}

/** A group that was left meanwhile needs nobody any more. */
export async function resumeInvitations(state: ChatState): Promise<void> {
  await state.members.invitationsRead.value;
  for (const roomId of state.members.groupInvitations.keys()) {
    const hasLeft = ["leave", "ban"].includes(state.service.getRoom(roomId)?.getMyMembership() ?? "");
    void (hasLeft ? dropInvitations(state, roomId) : work(state, roomId));
  }
}

/** One person, at once; or later by itself, where the server wants a long pause before. */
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
    await keep(state, roomId, { ...invitations, refused });
  }
  return true;
}
