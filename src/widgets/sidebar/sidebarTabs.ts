/** The open tab of the sidebar, and the page that replaces the conversation, if any. */
import { ref } from "vue";

export type SidebarTab = "contacts" | "chats" | "settings";

const activeTab = ref<SidebarTab>("chats");
const settingsSubView = ref<string | null>(null);
const isCreatingGroup = ref(false);

const openSettingsContent = (view: string) => void (settingsSubView.value = view);
const closeSettingsContent = () => void (settingsSubView.value = null);

function setTab(tab: SidebarTab): void {
  activeTab.value = tab;
  if (tab !== "settings") closeSettingsContent();
}

/** Closes the page that covers the conversation. */
function showConversation(): void {
  isCreatingGroup.value = false;
  setTab("chats");
}

export const useSidebarTabs = () => ({
  activeTab,
  settingsSubView,
  isCreatingGroup,
  setTab,
  showConversation,
  openSettingsContent,
  closeSettingsContent,
});
