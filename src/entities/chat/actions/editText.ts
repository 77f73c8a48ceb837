import { submitEdit } from "#entities/chat/outbox/index";
import type { DisplayMessage } from "#entities/chat/types";
import { currentKit } from "./engine";

/** Also for a text that is still on its way. */
export async function editText({ id, content }: DisplayMessage, text: string): Promise<void> {
  const changed = text.trim();
  if (changed && changed !== content) await submitEdit(currentKit().syncEngine, id, changed);
}
