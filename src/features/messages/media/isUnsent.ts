import type { DisplayMessage } from "#entities/chat/types";

/** The server does not have it: it can still be taken back, and sent again when it has failed. */
export const isUnsent = ({ id, _key = id }: DisplayMessage): boolean => id === _key;
