/** Which tab of the sidebar is open, and which settings page beside it. The page has one sidebar. */
import { ref } from "vue";

export type SidebarTab = "contacts" | "chats" | "settings";

const activeTab = ref<SidebarTab>("chats");
const settingsSubView = ref<string | null>(null);

const openSettingsContent = (view: string) => void (settingsSubView.value = view);
const closeSettingsContent = () => void (settingsSubView.value = null);

function setTab(tab: SidebarTab): void {
  activeTab.value = tab;
  if (tab !== "settings") closeSettingsContent();
}

export const useSidebarTabs = () => ({
  activeTab,
  settingsSubView,
  setTab,
  openSettingsContent,
  closeSettingsContent,
});
