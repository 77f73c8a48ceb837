/**
 * Large files on the desktop while everything goes through Tor: the web view gives up on whatever a service worker has not
 * answered within 5 minutes, so the page hands them to the shell itself.
 */
import type { NativeUpload } from "#entities/chat/matrix/index";
import { torIsRequired } from "#shared/native/torChoice";
import { NATIVE_TOR_UPLOAD_THRESHOLD_BYTES, parseMatrixUploadResponse } from "./fileTransfer";
import { useTorStore } from "./tor/torStore";
import { FetchReceiver } from "./worker/fetchReceiver";
import { EXTENDED_FETCH } from "./worker/messages";

const LIMIT_MS = 3_600_000;

let fetchByShell: ReturnType<typeof FetchReceiver.init> | undefined;

export const desktopUpload: NativeUpload = {
  isWanted: (size) => size >= NATIVE_TOR_UPLOAD_THRESHOLD_BYTES && torIsRequired() && useTorStore().isReady,

  async upload({ blob: body, mimeType, getUploadEndpoint, signal }) {
    fetchByShell ??= FetchReceiver.init(EXTENDED_FETCH, LIMIT_MS);
    const { url, authorization } = await getUploadEndpoint();
    const headers = { authorization, "content-type": mimeType };
    const response = await fetchByShell(new Request(url, { method: "POST", headers, body, signal }));
    if (!response.ok) throw new Error(`Upload failed: status ${response.status}`);
    return parseMatrixUploadResponse(await response.text());
  },
};
