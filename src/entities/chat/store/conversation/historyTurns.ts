import type { ChatState } from "../state";

/** What works on the holes of a room takes turns, whoever asks for it: one is not noted while the same is being filled. */
export async function inTurn<Result>(state: ChatState, roomId: string, load: () => Promise<Result>): Promise<Result> {
  const running = state.historyLoads.get(roomId) ?? Promise.resolve();
  const turn = running.catch(() => {}).then(load);
  state.historyLoads.set(roomId, turn);
  try {
    return await turn;
  } finally {
    if (state.historyLoads.get(roomId) === turn) state.historyLoads.delete(roomId);
  }
}
