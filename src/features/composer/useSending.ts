import { editText, forward, sendText, type PreviewChoice } from "#entities/chat/actions/index";
import { useChatStore, type Forwarding } from "#entities/chat/store/index";
import type { DisplayMessage, Forwardable } from "#entities/chat/types";
import { useTranslator } from "#shared/i18n/index";
import { warnBeforeUnload } from "#shared/lib/interaction/unloadWarning";
import { useToast } from "#shared/lib/page/toast";

/** The user's comment becomes the caption of a single picture that has none. Undefined in all other cases. */
function withCaption([message, ...more]: readonly Forwardable[], caption: string): Forwardable[] | undefined {
  const { type, fileInfo } = message;
  if (!caption || more.length || type !== "image" || !fileInfo || fileInfo.caption) return undefined;
  return [{ ...message, fileInfo: { ...fileInfo, caption } }];
}

/** Sends the composer's text as a message, a reply, an edit, or a comment to what is forwarded. */
export function useSending() {
  const chat = useChatStore();
  const { t } = useTranslator();
  const { toast } = useToast();

  /** Some or all of the forwarded messages could not be sent. */
  function reportFailure({ messages, isShared }: Forwarding, succeeded: number): void {
    const hasFiles = messages.some(({ fileInfo }) => fileInfo);
    const fileFailure = isShared ? "share.sendFailed" : "forward.mediaFailed";
    const text = succeeded
      ? t("forward.resultSummary", { succeeded, total: messages.length })
      : t(hasFiles ? fileFailure : "errors.send.unknown");
    toast(text, "error", 5000);
  }

  /** Returns whether the comment was stored, as a message or as the caption of a picture. */
  async function forwardWith(
    roomId: string,
    comment: string,
    options: PreviewChoice,
    forwarding: Forwarding,
  ): Promise<boolean> {
    const { messages, withSender } = forwarding;
    // texts are stored at once; files take time, so the composer shows them meanwhile
    const sending = messages.some(({ fileInfo }) => fileInfo) ? { ...forwarding, isSending: true } : undefined;
    chat.setForwarding(roomId, sending);
    // until the files are downloaded and stored, they would be lost with the page
    const allowUnload = warnBeforeUnload(() => true);
    const captioned = withCaption(messages, comment);
    const [isCommentSent, { succeeded, failed }] = await Promise.all([
      !comment || !!captioned || sendText(roomId, comment, options), // the comment goes first, as the user's own message
      forward(captioned ?? messages, roomId, { withSender }),
    ]);
    allowUnload();
    if (sending || !succeeded) chat.setForwarding(roomId, succeeded ? undefined : forwarding, sending);
    if (failed && isCommentSent) reportFailure(forwarding, succeeded);
    return captioned ? !!succeeded : isCommentSent;
  }

  async function reply(
    roomId: string,
    text: string,
    options: PreviewChoice,
    replyTo: DisplayMessage,
  ): Promise<boolean> {
    chat.endTask("reply");
    const isStored = await sendText(roomId, text, { replyTo, ...options });
    if (!isStored && chat.activeRoomId === roomId) chat.restoreReply(replyTo);
    return isStored;
  }

  async function edit(message: DisplayMessage, text: string): Promise<boolean> {
    chat.endTask("edit");
    try {
      return await editText(message, text);
    } catch (error) {
      console.error("[composer] edit not stored:", error);
      return false;
    }
  }

  /** Ends the composer's task at once. Returns false if the text was not stored, so that the caller restores it. */
  return async function send(roomId: string, text: string, options: PreviewChoice): Promise<boolean> {
    const task = chat.composerTask;
    if (task?.kind === "edit") return edit(task.message, text);
    if (task?.kind === "reply") return reply(roomId, text, options, task.message);
    if (task && !task.forwarding.isSending) return forwardWith(roomId, text, options, task.forwarding);
    return sendText(roomId, text, options);
  };
}
