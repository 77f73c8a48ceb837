import { textUpdate } from "#entities/chat/messages/index";
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { isDeletedMessage } from "./displayMessage";
import { previewAfterEdit } from "./linkPreviews";

export interface Edit {
  /** Its row, which changes with it. */
  message: LocalMessage;
  newContent: string;
  editTs?: number;
}

function applyEdit({ message, newContent, editTs }: Edit): boolean {
  const { lastEditTs = 0, untoldEdits = [], typedAt = 0 } = message;
  if (isDeletedMessage(message) || (editTs && editTs < lastEditTs)) return false;
  if (editTs === lastEditTs && newContent === message.content) return false;
  if (editTs) message.lastEditTs = editTs;
  const place = untoldEdits.indexOf(newContent);
  const isNewest = place < 0 && !(editTs && editTs <= Math.max(typedAt, lastEditTs)); // the last one may be told of again
  message.untoldEdits = isNewest ? [] : untoldEdits.slice(place + 1);
  if (message.untoldEdits.length) return true;
  delete message.untoldEdits;
  Object.assign(message, textUpdate(newContent, message));
  message.linkPreview = previewAfterEdit(message.linkPreview, newContent);
  message.edited = true;
  delete message.editFailed;
  message.version++;
  message.decryptionStatus = "ok";
  delete message.encryptedBody;
  return true;
}

/**
 * Applies edits to their messages, each unless the message is deleted or shows a newer one. A text counts as readable from
 * then on, whether or not the first one could be decrypted. Returns the messages that have changed.
 */
export async function applyEdits(db: ChatDatabase, edits: readonly Edit[]): Promise<LocalMessage[]> {
  const changed = [...new Set(edits.filter(applyEdit).map(({ message }) => message))];
  await db.messages.bulkPut(changed);
  return changed;
}
