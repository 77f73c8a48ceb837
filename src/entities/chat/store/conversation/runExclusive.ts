import type { ChatState } from "../state";

/**
 * Work of the same name takes turns, whoever asks for it. What works on the gaps of a room has the room's id for a name: none is
 * noted while the same is being filled.
 */
export async function runExclusive<Result>(
  state: ChatState,
  name: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const { exclusiveWork } = state.conversation;
  const running = exclusiveWork.get(name) ?? Promise.resolve();
  const turn = running.catch(() => {}).then(work);
  exclusiveWork.set(name, turn);
  try {
    return await turn;
  } finally {
    if (exclusiveWork.get(name) === turn) exclusiveWork.delete(name);
  }
}
