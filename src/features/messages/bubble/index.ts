/** The bubble of a message. Files, pictures and recordings in it are in the folder `media`. */
export { default as MessageBubble } from "./MessageBubble.vue";
export { foundTextKey } from "./foundText";
export { isFromBeforeJoining, isSystemLine } from "./messageForm";
export { beforeExpandKey } from "./expandText";
export { default as RichText } from "./RichText.vue";
export { default as SystemLine } from "./SystemLine.vue";
