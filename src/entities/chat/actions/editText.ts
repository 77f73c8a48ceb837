import { submitEdit } from "#entities/chat/outbox/index";
import type { DisplayMessage } from "#entities/chat/types";
import { currentKit } from "./engine";

/** Also for a text that is still on its way. False: it was deleted meanwhile. */
export async function editText({ id, content }: DisplayMessage, text: string): Promise<boolean> {
  const changed = text.trim();
  return !changed || changed === content || (await submitEdit(currentKit().syncEngine, id, changed));
}
