/** Videos that posts link to. */
export { parseVideoUrl, type VideoLink } from "./videoLink";
export { default as VideoPlayer } from "./VideoPlayer.vue";
