/** The open conversation. */
export { default as ChatWindow } from "./ChatWindow.vue";
