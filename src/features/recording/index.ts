/** Recording of voice messages and round videos in the composer. */
export { default as RecordButton } from "./RecordButton.vue";
export type { RecordingProblem } from "./recordings";
