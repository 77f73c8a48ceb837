/** The sidebar of the chat page. */
export { default as ChatSidebar } from "./ChatSidebar.vue";
