/** Voice notes and round videos, recorded where messages are written. */
export { default as RecordButton } from "./RecordButton.vue";
export type { RecordingProblem } from "./recordings";
