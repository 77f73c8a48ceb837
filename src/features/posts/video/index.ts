/** Videos on external services that are linked in posts. */
export { parseVideoUrl, type VideoLink } from "./videoLink";
export { default as VideoPlayer } from "./VideoPlayer.vue";
