/**
 * Uploads large files through Tor on the desktop. The page passes them to the shell directly, since the web view aborts
 * requests that a service worker has not answered within 5 minutes.
 */
import type { NativeUpload } from "#entities/chat/matrix/index";
import { torIsRequired } from "#shared/native/torChoice";
import { NATIVE_TOR_UPLOAD_THRESHOLD_BYTES, parseMatrixUploadResponse } from "./fileTransfer";
import { useTorStore } from "./tor/torStore";
import { FetchReceiver } from "./worker/fetchReceiver";
import { EXTENDED_FETCH } from "./worker/messages";

const UPLOAD_TIMEOUT_MS = 3_600_000;

let fetchByShell: ReturnType<typeof FetchReceiver.init> | undefined;

export const desktopUpload: NativeUpload = {
  isWanted: (size) => size >= NATIVE_TOR_UPLOAD_THRESHOLD_BYTES && torIsRequired() && useTorStore().isReady,

  async upload({ blob: body, mimeType, getUploadEndpoint, signal }) {
    fetchByShell ??= FetchReceiver.init(EXTENDED_FETCH, UPLOAD_TIMEOUT_MS);
    const { url, authorization } = await getUploadEndpoint();
    const headers = { authorization, "content-type": mimeType };
    const response = await fetchByShell(new Request(url, { method: "POST", headers, body, signal }));
    if (!response.ok) throw new Error(`Upload failed: status ${response.status}`);
    return parseMatrixUploadResponse(await response.text());
  },
};
