/**
 * The way to the home server: one client service per page, the room kit that knows what kind of room a room is, and the
 * server's clock.
 */
export { mutedRoomsIn } from "./account";
export { inviteLifetime, MAX_INVITE_LIFETIME_MS } from "./callInvitations";
export { getMatrixClientService, type MatrixClientService, resetMatrixClientService } from "./clientService";
export { downloadUrls, thumbnailUrls } from "./mediaAddress";
export { fetchMedia, mediaRequest, type MediaRequest } from "./mediaRequest";
export { nativeDownload, type NativeDownload, registerNativeDownload } from "./nativeDownload";
export { type NativeUpload, registerNativeUpload } from "./nativeUpload";
export { retryWhileUnavailable, retryDelayOf } from "./rateLimit";
export * from "./powerLevels";
export { MatrixKit } from "./roomKit";
export { EventTooLargeError, MAX_CONTENT_BYTES, whenCallEventsSent } from "./sendEvent";
export { clampToNow, serverNow } from "./serverTime";
export { signOut, SignInRefusedError } from "./session";
export { ALIASES_TYPE, CLEAR_TYPE, PEER_TYPE, PUSH_RULES_TYPE, ENCRYPTED_ALIASES_TYPE } from "./syncFilter";
export { whenConnected } from "./whenConnected";
export type { MatrixEventHandlers, MediaUploadEndpoint, SyncStateName, UploadProgress, UrlPreview } from "./types";
