import type { DisplayMessage } from "#entities/chat/types";

/**
 * Whether the server doesn't have the message yet, so that its id is still the key from this device. Until then it can be
 * cancelled, or retried after a failure.
 */
export const isUnsent = ({ id, _key = id }: DisplayMessage): boolean => id === _key;
