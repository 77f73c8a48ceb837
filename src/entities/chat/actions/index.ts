/**
 * What a person does with messages. Room or message are arguments, never "the open room". Each shows its effect at once and
 * leaves the sending to the outbox, so all of them work without a network. They ask for the account's kit before anything else:
 * another account may be active after a wait.
 */
export { cancel, editText, react, removeMessages, retry } from "./changeMessages";
export { fitsInOneEvent } from "./fitsInOneEvent";
export { forward } from "./forward";
export { ask, endPoll, vote } from "./polls";
export { sendAudio, sendBatch, sendGif, sendStickerFrom, sendVideoCircle } from "./sendFile";
export { sendCallLink } from "./sendCallLink";
export { sendText, type PreviewChoice } from "./sendText";
export { sendTransferMessage } from "./sendTransferMessage";
