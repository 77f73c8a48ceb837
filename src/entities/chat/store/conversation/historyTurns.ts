import type { ChatState } from "../state";

/**
 * Work of the same name takes turns, whoever asks for it. What works on the gaps of a room has the room's id for a name: none is
 * noted while the same is being filled.
 */
export async function inTurn<Result>(state: ChatState, name: string, work: () => Promise<Result>): Promise<Result> {
  const { historyTurns } = state.conversation;
  const running = historyTurns.get(name) ?? Promise.resolve();
  const turn = running.catch(() => {}).then(work);
  historyTurns.set(name, turn);
  try {
    return await turn;
  } finally {
    if (historyTurns.get(name) === turn) historyTurns.delete(name);
  }
}
