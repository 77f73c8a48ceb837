/** What the kind of a message, how far it has come and the rank in its room allow. */
import { createSharedComposable } from "@vueuse/core";
import { computed } from "vue";
import { useChatStore, type ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";

export const isOwn = (chat: ChatStore, { senderId }: DisplayMessage): boolean => senderId === chat.accountAddress;

/** Whether the user can answer and react in the open room; found out once for all its messages. */
export const useMayWrite = createSharedComposable(() => {
  const chat = useChatStore();
  return computed(() => !!chat.activeRoomId && chat.roomRights(chat.activeRoomId).canWrite);
});

/** Others can answer to it only then. */
export const isOnServer = ({ id }: DisplayMessage): boolean => id.startsWith("$");

/** Whether there are words that could be shown elsewhere. */
export const isReadable = ({ decryptionStatus, deleted }: DisplayMessage): boolean => !decryptionStatus && !deleted;

export const mayRemoveForAll = (chat: ChatStore, messages: readonly DisplayMessage[]): boolean =>
  messages.every((message) => isOwn(chat, message) || chat.roomRights(message.roomId).canRemoveMessages);
