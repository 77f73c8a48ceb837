import { useChatStore } from "#entities/chat/store/index";
import { useChannelStore } from "#entities/platform/channels/index";

/** Opens a channel and closes the conversation. */
export function openChannel(address: string): void {
  useChannelStore().setActiveChannel(address);
  useChatStore().setActiveRoom(null);
}
