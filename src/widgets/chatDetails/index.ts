/** The panel beside a conversation. What stands in it comes when it is first opened. */
import { defineAsyncComponent } from "vue";

export const ChatInfoPanel = defineAsyncComponent(() => import("./info/ChatInfoPanel.vue"));
export const UserProfilePanel = defineAsyncComponent(() => import("./info/UserProfilePanel.vue"));
export { default as SidePanel } from "./SidePanel.vue";
