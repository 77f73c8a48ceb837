/** With Tor, the shell transfers large files. While a Tor proxy is set, the chat doesn't look for another home server. */
import { watch } from "vue";
import { onChatStart } from "#entities/auth/index";
import { getMatrixClientService, registerNativeDownload, registerNativeUpload } from "#entities/chat/matrix/index";
import { isAndroid } from "#shared/native/platform";
import { desktopUpload } from "./desktopUpload";
import { nativeDownload, nativeUpload } from "./fileTransfer";
import { torService } from "./tor/torService";

/** Call this once. */
export function followTor(): void {
  registerNativeUpload(isAndroid ? nativeUpload : desktopUpload);
  registerNativeDownload(nativeDownload);

  onChatStart({ connecting: (service) => service.setTorProxyUrl(torService.matrixBaseUrl) });
  watch(
    () => torService.matrixBaseUrl,
    (url) => getMatrixClientService().setTorProxyUrl(url),
    { immediate: true },
  );
}
