/** The side panel with the details of a conversation or person. Its content is loaded when it is first opened. */
import { lazyComponent } from "#shared/lib/loading/lazyComponent";
import PanelLoading from "#shared/ui/PanelLoading.vue";

export const ChatInfoPanel = lazyComponent(() => import("./info/ChatInfoPanel.vue"), PanelLoading);
export const UserProfilePanel = lazyComponent(() => import("./info/UserProfilePanel.vue"), PanelLoading);
export { default as SidePanel } from "./SidePanel.vue";
