import { quoteOf } from "#entities/chat/messages/index";
import type { Submission } from "#entities/chat/outbox/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage, ForwardedFrom, LinkPreview, ReplyQuote } from "#entities/chat/types";
import { fitsInOneEvent } from "./fitsInOneEvent";

/** The preview of the first link in the text, if it is loaded already, or the user's choice to send none. */
export interface PreviewChoice {
  linkPreview?: LinkPreview;
  noPreview?: boolean;
}
interface Options extends PreviewChoice {
  replyTo?: DisplayMessage;
}

/** Resolves to false if nothing was stored: then the text stays in the input field. */
export async function sendText(roomId: string, text: string, { replyTo, ...options }: Options = {}): Promise<boolean> {
  const kit = useChatStore().getDbKit();
  const content = text.trim();
  if (!content || !fitsInOneEvent(roomId, content, false)) return false;
  const message = { roomId, senderId: kit.address, content, replyTo: replyTo && quoteOf(replyTo) };
  try {
    await kit.send(textSubmission({ ...message, ...options }));
    return true;
  } catch (error) {
    console.error("[actions] text not stored:", error);
    return false;
  }
}

interface NewText extends PreviewChoice {
  roomId: string;
  senderId: string;
  content: string;
  replyTo?: ReplyQuote;
  forwardedFrom?: ForwardedFrom;
  batchId?: string;
}

export function textSubmission({ noPreview, batchId, ...message }: NewText): Submission<"send_message"> {
  const { content, replyTo, forwardedFrom } = message;
  const payload = { content, forwardedFrom, noPreview, batchId, replyToEventId: replyTo?.id };
  return { message, type: "send_message", payload };
}
