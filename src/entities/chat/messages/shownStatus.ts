import type { DisplayMessage } from "#entities/chat/types";

/** A transfer's coins are sent, whatever becomes of its message: nothing may look as if they had to be sent again. */
export const shownStatus = ({ type, status }: Pick<DisplayMessage, "type" | "status">): DisplayMessage["status"] =>
  type === "transfer" && status === "failed" ? "sending" : status;
