import { textUpdate } from "#entities/chat/messages/index";
import type { LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { isDeletedMessage } from "./displayMessage";
import { previewAfterEdit } from "./linkPreviews";

export interface Edit {
  /** The stored message. `applyEdit` changes it. */
  message: LocalMessage;
  newContent: string;
  editTs?: number;
}

/** Applies an edit to its message. Returns whether the message has changed. */
function applyEdit({ message, newContent, editTs }: Edit): boolean {
  const { lastEditTs = 0, untoldEdits: unsyncedTexts = [], typedAt: lastOwnEditTs = 0 } = message;
  if (isDeletedMessage(message) || (editTs && editTs < lastEditTs)) return false;
  if (editTs === lastEditTs && newContent === message.content) return false;
  if (editTs) message.lastEditTs = editTs;
  const index = unsyncedTexts.indexOf(newContent);
  const isNewer = !editTs || editTs > Math.max(lastOwnEditTs, lastEditTs); // the same edit may arrive twice
  let stillUnsynced = unsyncedTexts;
  if (index >= 0)
    stillUnsynced = unsyncedTexts.slice(index + 1); // an own edit has arrived through the sync
  else if (isNewer) stillUnsynced = []; // an edit from another device replaces them
  if (stillUnsynced.length) {
    message.untoldEdits = stillUnsynced;
    return true; // the last of them stays displayed
  }
  delete message.untoldEdits;
  replaceText(message, newContent);
  return true;
}

function replaceText(message: LocalMessage, newContent: string): void {
  Object.assign(message, textUpdate(newContent, message));
  message.linkPreview = previewAfterEdit(message.linkPreview, newContent);
  message.edited = true;
  delete message.editFailed;
  message.version++;
  message.decryptionStatus = "ok";
  delete message.encryptedBody;
}

/**
 * Stores edits, except those of deleted messages and those older than the displayed text. An edited message counts as
 * decrypted, even if its first text could not be decrypted. Returns the messages that have changed.
 */
export async function applyEdits(db: ChatDatabase, edits: readonly Edit[]): Promise<LocalMessage[]> {
  const changed = [...new Set(edits.filter(applyEdit).map(({ message }) => message))];
  await db.messages.bulkPut(changed);
  return changed;
}
