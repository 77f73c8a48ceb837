import type { DisplayMessage } from "#entities/chat/types";

/** The props of all components for the body of a bubble. */
export interface BodyProps {
  message: DisplayMessage;
  isOwn: boolean;
}
