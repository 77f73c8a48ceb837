/**
 * Downloads, decrypts and stores the files of messages. All views of the page share one state for each file: the bubble, the
 * gallery, the viewer and the players.
 */
export type { FileErrorKind } from "./fileError";
export { fileOf, mediaKeyOf } from "./fileOf";
export { saveMessageFile } from "./saveMessageFile";
export { measurePicture, measureVideo, showableUrl } from "./showable";
export { useServerPicture } from "./useServerPicture";
export { useFileInView } from "./useFileInView";
