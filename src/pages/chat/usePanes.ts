/** Selects the pane that a narrow screen shows, and handles the back button. */
import { computed, nextTick, onScopeDispose, ref, watch } from "vue";
import type { ChatStore } from "#entities/chat/store/index";
import { useChannelStore } from "#entities/platform/channels/index";
import { useBackButtonHandler } from "#shared/lib/interaction/backButton";
import { useIsMobile } from "#shared/lib/page/screen";
import { useSidebarTabs } from "#widgets/sidebar/sidebarTabs";
import { Timers } from "#shared/lib/async/timers";

/** The duration of the sliding animation, see `--time-page`. */
const SLIDE_MS = 250;

export function usePanes(chat: ChatStore) {
  const channels = useChannelStore();
  const isMobile = useIsMobile();
  const { activeTab, settingsSubView, isCreatingGroup, setTab, showConversation, closeSettingsContent } =
    useSidebarTabs();
  const timers = new Timers();
  onScopeDispose(() => {
    timers.clearAll();
    isCreatingGroup.value = false;
  });

  /** The conversation slides out, and still shows its messages. */
  const isLeaving = ref(false);
  /** Whether a page replaces the conversation. It also covers the other pane of a narrow screen. */
  const page = computed(() => {
    if (settingsSubView.value) return "settings";
    return isCreatingGroup.value ? "group" : null;
  });
  /** The id of the open conversation or channel. */
  const opened = computed(() => chat.activeRoomId ?? channels.activeChannelAddress);
  watch(
    () => chat.activeRoomId,
    (roomId) => roomId && channels.clearActiveChannel(), // also while a page covers both
  );
  const isChatInFront = computed(() => !!opened.value && !isLeaving.value);
  /** The visible pane of a narrow screen. */
  const front = computed(() => page.value ?? (isChatInFront.value ? "chat" : "sidebar"));
  const isHidden = (pane: "sidebar" | "chat") => isMobile.value && front.value !== pane;

  /** Also brings back a conversation that is still sliding out. */
  function showChat(): void {
    timers.clear("leave");
    isLeaving.value = false;
    showConversation();
  }
  watch(opened, (id) => {
    if (id) isCreatingGroup.value = false;
    if (id && isMobile.value) showChat();
  });

  function closeChat(): void {
    const close = async () => {
      const row = document.querySelector<HTMLElement>("[role=listitem][aria-current]");
      chat.setActiveRoom(null);
      channels.clearActiveChannel();
      isLeaving.value = false;
      await nextTick();
      // the focus returns to the row that opened the conversation
      if (document.activeElement === document.body) row?.focus({ preventScroll: true });
    };
    isLeaving.value = true;
    if (isMobile.value) timers.start("leave", SLIDE_MS, close);
    else void close();
  }

  /** The focused element when the page opened. */
  let opener: HTMLElement | null = null;
  function returnFocus(): void {
    const { activeElement } = document;
    const isLost = activeElement === document.body || activeElement?.closest(".page-leave-active");
    if (isLost && !page.value) opener?.focus({ preventScroll: true });
  }
  watch(
    page,
    (now, before) => {
      if (!before) opener = document.activeElement as HTMLElement | null;
      if (!now) timers.start("focus", SLIDE_MS, returnFocus); // the pane below can be focused then
    },
    { flush: "sync" },
  );

  function closePage(): void {
    closeSettingsContent();
    isCreatingGroup.value = false;
  }

  useBackButtonHandler("chat-page", 70, closePage, () => !!page.value);
  useBackButtonHandler("chat-back-to-sidebar", 60, closeChat, isChatInFront);
  useBackButtonHandler(
    "chat-tab-to-chats",
    55,
    () => setTab("chats"),
    () => isMobile.value && activeTab.value !== "chats",
  );
  return {
    isMobile,
    page,
    isHidden,
    closeChat,
    showChat,
    closePage,
    openGroupCreation: () => void (isCreatingGroup.value = true),
  };
}
