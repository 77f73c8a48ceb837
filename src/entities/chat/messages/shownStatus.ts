import type { DisplayMessage } from "#entities/chat/types";

/** A failed transfer message is shown as being sent: the coins are on their way, and the user must not send them again. */
export const shownStatus = ({ type, status }: Pick<DisplayMessage, "type" | "status">): DisplayMessage["status"] =>
  type === "transfer" && status === "failed" ? "sending" : status;
