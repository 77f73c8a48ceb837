/** Pictures, videos, voice messages and files inside a bubble, which gives them frame, caption, time and reactions. */
export type { BodyProps } from "./bodyProps";
export { isUnsent } from "./isUnsent";
export { default as LoadFailure } from "./LoadFailure.vue";
export { default as MediaBody } from "./MediaBody.vue";
export { openMediaKey } from "./openMedia";
export { pictureSize } from "./pictureSize";
export { default as PlayFailure } from "./PlayFailure.vue";
export { default as RingButton } from "./RingButton.vue";
export { useVideoPoster } from "./useVideoPoster";
