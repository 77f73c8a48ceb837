/**
 * The files of messages: downloaded, decrypted and kept on this device. One state for each file serves all views of the
 * page: the bubble, the gallery, the viewer and the players.
 */
export type { FileErrorKind } from "./fileError";
export { fileOf, mediaKeyOf } from "./fileOf";
export { saveMessageFile } from "./saveMessageFile";
export { measurePicture, measureVideo, showableUrl } from "./showable";
export { useServerPicture } from "./useServerPicture";
export { useFileInView } from "./useFileInView";
