/** "unsupported": no other copy of the file would play. */
export type PlayError = "unsupported" | "damaged";

export const playErrorOf = ({ error }: HTMLMediaElement): PlayError =>
  error?.code === MediaError.MEDIA_ERR_SRC_NOT_SUPPORTED ? "unsupported" : "damaged";
