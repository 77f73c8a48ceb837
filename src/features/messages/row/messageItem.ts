import type { DisplayMessage } from "#entities/chat/types";

/** A message and its position among its neighbours. */
export interface MessageItem {
  message: DisplayMessage;
  isGroup: boolean;
  /** A run is a series of messages from one person within a short time. */
  startsRun: boolean;
  endsRun: boolean;
}
