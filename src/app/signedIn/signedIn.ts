/** The code for signed-in users: the chat engine, and the component that is mounted beside every page. */
import { until } from "@vueuse/core";
import { useAuthStore } from "#entities/auth/index";
import { useChatStore } from "#entities/chat/store/index";
import { useChannelStore } from "#entities/platform/channels/index";
import { isTorCapable } from "#shared/native/platform";

if (isTorCapable) void import("#features/transport/chat").then(({ followTor }) => followTor());

export { default as SignedIn } from "./SignedIn.vue";

/** A database that another tab keeps busy must not hold up the page. */
const MAX_WAIT_MS = 500;

/** Reads the account's stored rooms and channels, so that the first rendering shows them. */
export async function readStoredRooms(): Promise<void> {
  useAuthStore().openStoredChat();
  const chat = useChatStore();
  const channels = useChannelStore();
  await until(() => chat.storedRoomsReady && channels.isHydrated).toBe(true, { timeout: MAX_WAIT_MS });
}
