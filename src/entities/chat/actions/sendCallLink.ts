import type { CallProvider } from "#entities/chat/db/index";
import { buildCallLinkBody, callLinkLabel } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import { useCallLinkAutoOpen } from "#entities/chat/messages/callLinkSetting";
import { openExternalUrl } from "#shared/native/externalUrl";

/**
 * Sends a link to a meeting at another service, and opens it if the user has chosen that in the settings. Resolves to false
 * if the message was not stored.
 */
export async function sendCallLink(roomId: string, { urlTemplate: url, label }: CallProvider): Promise<boolean> {
  if (useCallLinkAutoOpen().autoOpenAfterSend.value) void openExternalUrl(url);
  const callLinkInfo = { url, label };
  try {
    const kit = useChatStore().getDbKit();
    const content = callLinkLabel(callLinkInfo);
    await kit.send({
      message: { roomId, senderId: kit.address, type: "callLink", content, callLinkInfo },
      type: "send_message",
      payload: { content: buildCallLinkBody(callLinkInfo) },
    });
    return true;
  } catch (error) {
    console.error("[sendCallLink] not stored:", error);
    return false;
  }
}
