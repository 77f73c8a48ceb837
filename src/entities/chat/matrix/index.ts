/** The connection to the home server: see `MatrixClientService`. */
export { mutedRoomsIn } from "./account";
export { inviteLifetime, MAX_INVITE_LIFETIME_MS } from "./callInvitations";
export { getMatrixClientService, type MatrixClientService, resetMatrixClientService } from "./clientService";
export { downloadUrls, thumbnailUrls } from "./mediaUrls";
export { fetchMedia, mediaRequest, type MediaRequest } from "./mediaRequest";
export { nativeDownload, type NativeDownload, registerNativeDownload } from "./nativeDownload";
export { type NativeUpload, registerNativeUpload } from "./nativeUpload";
export { retryWhileUnavailable, retryDelayOf } from "./rateLimit";
export * from "./powerLevels";
export { MatrixKit } from "./matrixKit";
export { whenCallEventsSent } from "./sendCallEvent";
export { EventTooLargeError, MAX_CONTENT_BYTES } from "./sendEvent";
export { clampToNow, serverNow } from "./serverTime";
export { signOut, SignInRefusedError } from "./session";
export { ALIASES_TYPE, CLEAR_TYPE, PEER_TYPE, PUSH_RULES_TYPE, ENCRYPTED_ALIASES_TYPE } from "./syncFilter";
export { whenConnected } from "./whenConnected";
export type { MatrixEventHandlers, MediaUploadEndpoint, SyncStateName, UploadProgress, UrlPreview } from "./types";
