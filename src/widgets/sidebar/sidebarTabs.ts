/** The open tab of the sidebar, and the page that replaces the conversation, if any. */
import { ref } from "vue";

export type SidebarTab = "contacts" | "chats" | "settings";

const activeTab = ref<SidebarTab>("chats");
const settingsSubView = ref<string | null>(null);
const isMakingGroup = ref(false);

const openSettingsContent = (view: string) => void (settingsSubView.value = view);
const closeSettingsContent = () => void (settingsSubView.value = null);

function setTab(tab: SidebarTab): void {
  activeTab.value = tab;
  if (tab !== "settings") closeSettingsContent();
}

/** Closes the page that covers the conversation. */
function showConversation(): void {
  isMakingGroup.value = false;
  setTab("chats");
}

export const useSidebarTabs = () => ({
  activeTab,
  settingsSubView,
  isMakingGroup,
  setTab,
  showConversation,
  openSettingsContent,
  closeSettingsContent,
});
