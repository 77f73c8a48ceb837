/** Which actions a message and the user's rights in the room allow. */
import { createSharedComposable } from "@vueuse/core";
import { computed } from "vue";
import { useChatStore, type ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";

export const isOwn = (chat: ChatStore, { senderId }: DisplayMessage): boolean => senderId === chat.accountAddress;

/** Whether the user can reply and react in the open room. Shared by all its messages. */
export const useMayWrite = createSharedComposable(() => {
  const chat = useChatStore();
  return computed(() => !!chat.activeRoomId && chat.roomRights(chat.activeRoomId).canWrite);
});

/** Reactions and pins need the server's event id. */
export const isOnServer = ({ id }: DisplayMessage): boolean => id.startsWith("$");

/** Whether the content can be copied and forwarded. */
export const isReadable = ({ decryptionStatus, deleted }: DisplayMessage): boolean => !decryptionStatus && !deleted;

export const mayRemoveForAll = (chat: ChatStore, messages: readonly DisplayMessage[]): boolean =>
  messages.every((message) => isOwn(chat, message) || chat.roomRights(message.roomId).canRemoveMessages);
