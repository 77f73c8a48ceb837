import { mimeTypeOf } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";
import { translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { saveFile } from "#shared/native/saveFile";
import { fileOf } from "./fileOf";

/**
 * Loads the file if necessary, saves it on the device, and shows the result. If loading fails, the file's state has the reason.
 */
export async function saveMessageFile(message: DisplayMessage): Promise<void> {
  const { fileInfo } = message;
  const url = fileInfo && (await fileOf(message).load());
  if (!url) return;
  const { toast } = useToast();
  const { name } = fileInfo;
  const type = fileInfo.type || mimeTypeOf(name);
  try {
    await saveFile(url, name, type);
    toast(translate(/^(image|video)\//.test(type) ? "media.savedToGallery" : "media.savedToDownloads"), "success");
  } catch (error) {
    console.error("[files] save failed:", error);
    toast(translate("media.saveFailed"), "error");
  }
}
