import type { DisplayMessage } from "#entities/chat/types";

/** Every body of a bubble takes these; its slot is for what ends its last line. */
export interface BodyProps {
  message: DisplayMessage;
  isOwn: boolean;
}
