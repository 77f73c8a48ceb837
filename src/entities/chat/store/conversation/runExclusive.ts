import type { ChatState } from "../state";

/**
 * Runs work of the same name one after the other. Whatever reads and changes the gaps of a room does so under the room's id: a gap
 * that was recorded while a page of history is loaded would be lost.
 */
export async function runExclusive<Result>(
  state: ChatState,
  name: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const { exclusiveWork } = state.conversation;
  const previous = exclusiveWork.get(name) ?? Promise.resolve();
  const current = previous.catch(() => {}).then(work);
  exclusiveWork.set(name, current);
  try {
    return await current;
  } finally {
    if (exclusiveWork.get(name) === current) exclusiveWork.delete(name);
  }
}
