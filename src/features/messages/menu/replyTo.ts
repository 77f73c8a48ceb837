import type { ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";

/** The composer can do one thing at a time: an edit ends. */
export function replyTo(chat: ChatStore, message: DisplayMessage): void {
  chat.editingMessage = null;
  chat.replyingTo = message;
}
