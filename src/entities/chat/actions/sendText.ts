import type { ChatDbKit } from "#entities/chat/kit/index";
import { quoteOf } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage, ForwardedFrom, LinkPreview, ReplyQuote } from "#entities/chat/types";
import { fitsInOneEvent } from "./fitsInOneEvent";

/** What is shown of the text's first link, where that is known already. */
export interface PreviewChoice {
  linkPreview?: LinkPreview;
  noPreview?: boolean;
}
export interface TextOptions extends PreviewChoice {
  /** Given by who must find the message again. */
  clientId?: string;
}
interface Options extends TextOptions {
  replyTo?: DisplayMessage;
}

/** False: nothing was stored, so the text stays where it was typed. */
export async function sendText(roomId: string, text: string, { replyTo, ...options }: Options = {}): Promise<boolean> {
  const content = text.trim();
  if (!content || !fitsInOneEvent(roomId, content, false)) return false;
  try {
    await storeText(useChatStore().getDbKit(), { roomId, content, ...options, replyTo: replyTo && quoteOf(replyTo) });
    return true;
  } catch (error) {
    console.error("[actions] text not stored:", error);
    return false;
  }
}

interface NewText extends TextOptions {
  roomId: string;
  content: string;
  replyTo?: ReplyQuote;
  forwardedFrom?: ForwardedFrom;
  batchId?: string;
}

export async function storeText(
  { address, outbox, eventWriter }: ChatDbKit,
  { noPreview, batchId, ...message }: NewText,
): Promise<void> {
  const { content, replyTo, forwardedFrom } = message;
  const payload = { content, forwardedFrom, noPreview, batchId, replyToEventId: replyTo?.id };
  const stored = await outbox.submit({ ...message, senderId: address }, "send_message", payload);
  if (!noPreview && !stored.linkPreview) eventWriter.addLinkPreview(stored);
}
