/** The screens of a call. Loaded for the first call. */
export { default as CallScreens } from "./CallScreens.vue";
