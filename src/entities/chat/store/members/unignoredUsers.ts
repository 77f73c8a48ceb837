/**
 * A sync never includes messages and invitations of ignored users, not even after they are unignored. Then their invitations
 * are fetched, and the history of shared rooms is loaded again. The same happens when another device has unignored them.
 */
import { retryWhileUnavailable } from "#entities/chat/matrix/index";
import { fetchRecentMessages } from "../conversation/loadHistory";
import type { ChatState } from "../state";

/** The key of the users who were ignored when `fetchMissed` last ran, and of the mutex under which it runs. */
const IGNORED_BEFORE = "ignored people";

/** Takes over the client's list of ignored users. */
export function updateIgnoredUsers(state: ChatState): void {
  const ignored = state.service.getIgnoredMatrixUserIds();
  const known = state.members.ignoredUserIds.value;
  if (ignored.length === known.size && ignored.every((userId) => known.has(userId))) return;
  state.members.ignoredUserIds.value = new Set(ignored);
  void fetchMissedOfUnignored(state, [...known]);
}

/** Resolves once no invitations of unignored users are being fetched. */
export const whenInvitationsFetched = ({ service }: ChatState): Promise<void> =>
  service.runExclusive(IGNORED_BEFORE, async () => {});

/** `ignoredBefore` are users who were ignored before. Another tab may already have removed them from the stored list. */
export const fetchMissedOfUnignored = (state: ChatState, ignoredBefore: string[] = []): Promise<void> =>
  state.service
    .runExclusive(IGNORED_BEFORE, () => fetchMissed(state, ignoredBefore))
    .catch((error: unknown) => console.warn("[chat-store] messages of unignored users not fetched:", error));

async function fetchMissed(state: ChatState, ignoredBefore: string[]): Promise<void> {
  const { service } = state;
  const kit = state.chatDbKitRef.value;
  const stored = ((await kit?.db.syncState.get(IGNORED_BEFORE))?.value ?? []) as string[];
  const ignored = service.getIgnoredMatrixUserIds();
  const unignored = [...ignoredBefore, ...stored].filter((userId) => !ignored.includes(userId));
  if (unignored.length) {
    await service.fetchInvitations();
    const shared = service
      .getRooms()
      .filter((room) => room.getMyMembership() === "join" && unignored.some((userId) => room.getMember(userId)))
      .map(({ roomId }) => roomId);
    for (const roomId of shared) await kit?.history.markIncomplete(roomId);
    void loadRecentMessages(state, shared);
  }
  if (unignored.length || ignored.length) await kit?.db.syncState.put({ key: IGNORED_BEFORE, value: ignored });
}

async function loadRecentMessages(state: ChatState, roomIds: string[]): Promise<void> {
  for (const roomId of roomIds)
    await retryWhileUnavailable(() => fetchRecentMessages(state, roomId), state.closeSignal).catch((error: unknown) => {
      if (!state.closeSignal.aborted) console.warn("[chat-store] room not loaded again:", roomId, error);
    });
}
