import { computed } from "vue";
import { useChatStore } from "#entities/chat/store/index";

/** What is to be forwarded into the open room, be it one message or several. */
export function usePendingForward() {
  const chat = useChatStore();
  const isBulk = computed(() => chat.forwardingMessages.length > 0);
  const withSender = computed({
    get: () => (isBulk.value ? chat.bulkForwardWithSenderInfo : !!chat.forwardingMessage?.withSenderInfo),
    set(withSenderInfo) {
      if (isBulk.value) chat.bulkForwardWithSenderInfo = withSenderInfo;
      else if (chat.forwardingMessage) chat.forwardingMessage = { ...chat.forwardingMessage, withSenderInfo };
    },
  });
  return {
    isBulk,
    withSender,
    messages: computed(() =>
      isBulk.value ? chat.forwardingMessages : chat.forwardingMessage ? [chat.forwardingMessage] : [],
    ),
    cancel(): void {
      if (isBulk.value) chat.cancelBulkForward();
      else chat.cancelForward();
    },
  };
}
