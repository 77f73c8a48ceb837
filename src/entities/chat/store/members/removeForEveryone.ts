/**
 * Deletes a chat for everybody. The account leaves a group only once all other members are removed, so that none of them
 * stays in a group without administrator.
 */
import { retryWhileUnavailable } from "#entities/chat/matrix/index";
import { dropInvitations } from "./groupInvitations";
import { deleteChat, leaveRoom } from "./leavingRooms";
import { isRoomPublic } from "./roomAccess";
import { removeMember } from "./roomMembers";
import { roomRights } from "./roomRights";
import { roomOf } from "../rooms/roomMirror";
import type { ChatState } from "../state";

export interface GroupRemoval {
  removed: number;
  total: number;
  cancel(): void;
}

/** The server's list, since the client may not know all members. */
async function fetchOtherMembers({ service }: ChatState, roomId: string): Promise<string[]> {
  const { chunk = [] } = (await service.client?.members(roomId)) ?? {};
  return chunk
    .filter(({ content, state_key: userId }) => {
      return ["join", "invite"].includes(content.membership as string) && !service.isMe(userId);
    })
    .map(({ state_key: userId }) => userId);
}

async function removeEverybody(state: ChatState, roomId: string, signal: AbortSignal): Promise<void> {
  const { groupRemovals } = state.members;
  const showProgress = (removed: number, total: number) =>
    groupRemovals.set(roomId, { ...groupRemovals.get(roomId)!, removed, total });
  let removed = 0;
  for (;;) {
    const others = await retryWhileUnavailable(() => fetchOtherMembers(state, roomId), signal);
    if (!others.length) return;
    const before = removed;
    const total = removed + others.length;
    showProgress(removed, total);
    for (const userId of others) {
      await retryWhileUnavailable(() => state.service.kick(roomId, userId), signal).then(
        () => showProgress(++removed, total),
        (error: unknown) => {
          signal.throwIfAborted();
          console.warn("[chat-store] removeRoom: kick failed for", userId, error); // perhaps they have just left
        },
      );
    }
    if (removed === before) throw new Error("the server removes nobody");
  }
}

async function deleteAlias({ service }: ChatState, roomId: string): Promise<void> {
  const alias = service.getRoom(roomId)?.getCanonicalAlias();
  if (alias && !(await service.deleteAlias(alias))) console.warn("[chat-store] removeRoom: deleteAlias failed:", alias);
}

async function removeGroup(state: ChatState, roomId: string): Promise<boolean> {
  const { groupRemovals } = state.members;
  if (groupRemovals.has(roomId) || !roomRights(state, roomId).canEndForAll) return false;
  const cancelling = new AbortController();
  const signal = AbortSignal.any([cancelling.signal, state.closeSignal]);
  groupRemovals.set(roomId, { removed: 0, total: 0, cancel: () => cancelling.abort() });
  try {
    await dropInvitations(state, roomId);
    // otherwise removed members could join again by the link
    if (isRoomPublic(state, roomId))
      await retryWhileUnavailable(
        () => state.service.sendStateEvent(roomId, "m.room.join_rules", { join_rule: "invite" }),
        signal,
      );
    await removeEverybody(state, roomId, signal);
    await deleteAlias(state, roomId);
  } catch (error) {
    if (!signal.aborted) console.warn("[chat-store] removeRoom error:", error);
    return false;
  } finally {
    groupRemovals.delete(roomId);
  }
  return await deleteChat(state, roomId);
}

/** Removes the other person as well, if the account outranks them. */
const removeConversation = (state: ChatState, roomId: string): Promise<boolean> =>
  leaveRoom(state, roomId, "removed", async () => {
    const { canRemove } = roomRights(state, roomId);
    for (const { userId, membership } of state.service.getRoom(roomId)?.getMembers() ?? []) {
      if (membership !== "join" || !canRemove(userId)) continue;
      await removeMember(state, roomId, userId, "kick").catch((error: unknown) =>
        console.warn("[chat-store] removeRoom: kick failed for", userId, error),
      );
    }
    void deleteAlias(state, roomId); // the page may close before the answer
  });

/**
 * Resolves to false when the server refuses, or the user cancels: the account stays in a group then, with the members who
 * were not removed yet. `groupRemovals` has the progress.
 */
export async function removeRoom(state: ChatState, roomId: string): Promise<boolean> {
  const room = roomOf(state, roomId);
  if (!room) return false; // it may be a group, whose members would be left without administrator
  return room.isGroup ? removeGroup(state, roomId) : removeConversation(state, roomId);
}
