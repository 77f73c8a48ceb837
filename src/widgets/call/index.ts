/** What the page shows of a call. Load it once there is one. */
export { default as CallScreens } from "./CallScreens.vue";
