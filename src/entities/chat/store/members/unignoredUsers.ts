/**
 * The server keeps to itself what ignored people send, and does not tell it later either. Once they are ignored no longer, it is
 * asked for their invitations, and what is said in shared rooms is read anew. Also when another device has ended that.
 */
import { retryWhileUnavailable } from "#entities/chat/matrix/index";
import { refetchHistory } from "../conversation/findGaps";
import { fetchRecentMessages } from "../conversation/loadHistory";
import type { ChatState } from "../state";

/** Those of whom this device has not heard all, as the database has them: the page may close before it has. */
const UNHEARD = "ignored people";

/** Takes over whom the client knows to be ignored. Views follow. */
export function updateIgnoredUsers(state: ChatState): void {
  const ignored = state.service.getIgnoredMatrixUserIds();
  const known = state.members.ignoredUserIds.value;
  if (ignored.length === known.size && ignored.every((userId) => known.has(userId))) return;
  state.members.ignoredUserIds.value = new Set(ignored);
  void fetchMissedOfUnignored(state, [...known]);
}

/** Resolves once no invitations of theirs are being asked for. */
export const whenInvitationsFetched = ({ service }: ChatState): Promise<void> =>
  service.runExclusive(UNHEARD, async () => {});

/** What fails is tried again the next time. `known`: another tab may have heard of them already. */
export const fetchMissedOfUnignored = (state: ChatState, known: string[] = []): Promise<void> =>
  state.service
    .runExclusive(UNHEARD, () => hearUnheard(state, known))
    .catch((error: unknown) => console.warn("[chat-store] released people not heard:", error));

async function hearUnheard(state: ChatState, known: string[]): Promise<void> {
  const { service } = state;
  const kit = state.chatDbKitRef.value;
  const stored = ((await kit?.db.syncState.get(UNHEARD))?.value ?? []) as string[];
  const ignored = service.getIgnoredMatrixUserIds();
  const released = [...known, ...stored].filter((userId) => !ignored.includes(userId));
  if (released.length) {
    await service.fetchInvitations();
    const shared = service
      .getRooms()
      .filter((room) => room.getMyMembership() === "join" && released.some((userId) => room.getMember(userId)))
      .map(({ roomId }) => roomId);
    for (const roomId of shared) await refetchHistory(state, roomId);
    void loadNewest(state, shared);
  }
  if (released.length || ignored.length) await kit?.db.syncState.put({ key: UNHEARD, value: ignored });
}

async function loadNewest(state: ChatState, roomIds: string[]): Promise<void> {
  for (const roomId of roomIds)
    await retryWhileUnavailable(() => fetchRecentMessages(state, roomId), state.closeSignal).catch((error: unknown) => {
      if (!state.closeSignal.aborted) console.warn("[chat-store] room not read anew:", roomId, error);
    });
}
