/** Telling the server what has been read. */
import type { ChatState } from "./state";

/** Sends the markers that waited for the page to become visible. */
export function flushDeferredReceipts(_state: ChatState): void {}
