import type { DisplayMessage } from "#entities/chat/types";

/** "unsupported": the browser can't play the format, so loading the file again would not help. */
export type PlayError = "unsupported" | "damaged";

export const playErrorOf = ({ error }: HTMLMediaElement): PlayError =>
  error?.code === MediaError.MEDIA_ERR_SRC_NOT_SUPPORTED ? "unsupported" : "damaged";

/**
 * Whether the browser plays only the sound of a video, as with many videos of iPhones. Files that have only sound don't count.
 */
export const lacksPicture = ({ videoWidth }: HTMLVideoElement, { fileInfo }: DisplayMessage): boolean =>
  !videoWidth && !!fileInfo?.w;
