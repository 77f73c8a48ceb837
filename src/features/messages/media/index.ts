/** Pictures, videos, voice messages and files in a bubble. The bubble adds the caption, time and reactions. */
export type { BodyProps } from "./bodyProps";
export { isUnsent } from "./isUnsent";
export { default as MediaBody } from "./MediaBody.vue";
export { default as MediaFailure } from "./MediaFailure.vue";
export { openMediaKey } from "./openMedia";
export { pictureSize } from "./pictureSize";
export { default as RingButton } from "./RingButton.vue";
export { useVideoPoster } from "./useVideoPoster";
