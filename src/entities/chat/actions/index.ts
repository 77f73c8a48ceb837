/**
 * The user's actions on messages. The room or message is always an argument, never the open one. Each action shows its
 * effect at once and leaves the sending to the outbox, so it works offline. It gets the account's `ChatDbKit` before it
 * awaits anything, since another account may be active afterwards.
 */
export { cancel, editText, react, removeMessages, retry } from "./changeMessages";
export { fitsInOneEvent } from "./fitsInOneEvent";
export { forward } from "./forward";
export { endPoll, sendPoll, vote } from "./polls";
export { sendAudio, sendBatch, sendGif, sendStickerFrom, sendVideoCircle } from "./sendFile";
export { sendCallLink } from "./sendCallLink";
export { sendText, type PreviewChoice } from "./sendText";
export { sendTransferMessage } from "./sendTransferMessage";
