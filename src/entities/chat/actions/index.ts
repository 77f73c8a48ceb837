/**
 * What a person does with messages. Room or message are arguments, never "the open room". Each shows its effect at once and
 * leaves the sending to the outbox, so all of them work without a network.
 */
export { editText } from "./editText";
export { fitsInOneEvent } from "./fitsInOneEvent";
export { forward } from "./forward";
export { ask, endPoll, vote } from "./polls";
export { react } from "./react";
export { cancel, removeMessages } from "./removeMessages";
export { retry } from "./retry";
export { sendAudio, sendFile, sendGif, sendImage, sendStickerFrom, sendVideoCircle } from "./sendFile";
export { sendCallLink } from "./sendCallLink";
export { sendText, type PreviewChoice } from "./sendText";
export { sendTransferMessage } from "./sendTransferMessage";
