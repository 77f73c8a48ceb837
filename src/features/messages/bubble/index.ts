/** How one message looks, whatever it is. `media/` beside this folder draws what was sent as a file. */
export { default as MessageBubble } from "./MessageBubble.vue";
export { foundTextKey } from "./foundText";
export { isFromBefore, isSystemLine } from "./messageForm";
export { readOnKey } from "./readOn";
export { default as RichText } from "./RichText.vue";
export { default as SystemLine } from "./SystemLine.vue";
