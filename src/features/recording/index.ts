/** Recording of voice notes and round videos in the composer. */
export { default as RecordButton } from "./RecordButton.vue";
export type { RecordingProblem } from "./recordings";
