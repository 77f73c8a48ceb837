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

/**
 * The texts of own edits that are still not synced after this edit. An own edit arrives in the order of sending, and a newer one
 * from another device replaces them all.
 */
function stillUnsyncedAfter({ message, newContent, editTs }: Edit): string[] {
  const { lastEditTs = 0, untoldEdits: unsyncedTexts = [], typedAt: lastOwnEditTs = 0 } = message;
  const index = unsyncedTexts.indexOf(newContent);
  if (index >= 0) return unsyncedTexts.slice(index + 1);
  const isNewer = !editTs || editTs > Math.max(lastOwnEditTs, lastEditTs); // the same edit may arrive twice
  return isNewer ? [] : unsyncedTexts;
}

/** Applies an edit to its message. Returns whether the message has changed. */
function applyEdit(edit: Edit): boolean {
  const { message, newContent, editTs } = edit;
  const { lastEditTs = 0 } = message;
  if (isDeletedMessage(message) || (editTs && editTs < lastEditTs)) return false;
  if (editTs === lastEditTs && newContent === message.content) return false;
  const unsyncedTexts = stillUnsyncedAfter(edit);
  if (editTs) message.lastEditTs = editTs;
  if (unsyncedTexts.length) {
    message.untoldEdits = unsyncedTexts;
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
