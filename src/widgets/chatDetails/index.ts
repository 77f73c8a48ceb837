/** The panel beside a conversation. What stands in it comes when it is first opened. */
import { laterComponent } from "#shared/lib/laterComponent";

export const ChatInfoPanel = laterComponent(() => import("./info/ChatInfoPanel.vue"));
export const UserProfilePanel = laterComponent(() => import("./info/UserProfilePanel.vue"));
export { default as SidePanel } from "./SidePanel.vue";
