/** Which tab of the sidebar is open, and what stands beside it in place of the conversation. The page has one sidebar. */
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

/** Whoever asks for a conversation sees it. */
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
