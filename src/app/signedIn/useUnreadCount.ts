import { onUnmounted, watchEffect } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { useTranslator } from "#shared/i18n/index";
import { getDesktopBridge } from "#shared/native/desktop";

/** Shows the number of unread messages in the page's title and on the desktop shell's badge. */
export function useUnreadCount(): void {
  const chat = useChatStore();
  const { t } = useTranslator();
  const show = (count: number) => {
    const mark = count > 99 ? "(99+) " : count > 0 ? `(${count}) ` : "";
    document.title = mark + t("titleBar.appName");
    getDesktopBridge()?.setBadgeCount?.(count);
  };
  watchEffect(() => show(chat.totalUnread));
  onUnmounted(() => show(0));
}
