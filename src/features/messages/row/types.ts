import type { DisplayMessage } from "#entities/chat/types";

/** A message with its place in the conversation. */
export interface MessageItem {
  message: DisplayMessage;
  isGroup: boolean;
  /** First and last of one person's messages that follow each other closely. */
  startsRun: boolean;
  endsRun: boolean;
}
