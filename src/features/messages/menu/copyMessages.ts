import type { ChatStore } from "#entities/chat/store/index";
import { renderMentions } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";
import { translate } from "#shared/i18n/index";
import { copyToClipboard } from "#shared/lib/clipboard";
import { useToast } from "#shared/lib/toast";

/** The words of a message as they are shown. */
export const shownText = (chat: ChatStore, { content, fileInfo }: DisplayMessage): string =>
  renderMentions(fileInfo?.caption || content, chat.getLocalAlias);

/** Tells how it went; false when the browser refused. */
export async function copyText(text: string): Promise<boolean> {
  const { toast } = useToast();
  try {
    await copyToClipboard(text);
  } catch (error) {
    console.warn("[messages] copy failed:", error);
    toast(translate("chat.copyFailed"), "error");
    return false;
  }
  toast(translate("chat.copiedToClipboard"));
  return true;
}
