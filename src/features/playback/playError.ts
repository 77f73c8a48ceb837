import type { DisplayMessage } from "#entities/chat/types";

/** "unsupported": no other copy of the file would play. */
export type PlayError = "unsupported" | "damaged";

export const playErrorOf = ({ error }: HTMLMediaElement): PlayError =>
  error?.code === MediaError.MEDIA_ERR_SRC_NOT_SUPPORTED ? "unsupported" : "damaged";

/** Browsers play the sound alone of a video whose picture they can't read, as many of iPhones. Some files are only sound. */
export const lacksPicture = ({ videoWidth }: HTMLVideoElement, { fileInfo }: DisplayMessage): boolean =>
  !videoWidth && !!fileInfo?.w;
