/** Texts that an earlier version could not send before its page was closed. They go out with the first start of the chat. */
import { whenever } from "@vueuse/core";
import { useAuthStore } from "#entities/auth/index";
import { sendText } from "#entities/chat/actions/index";
import { useChatStore } from "#entities/chat/store/index";

const RECORD = "merelin-chat:offline-queue";

export function useUnsentTexts(): void {
  const auth = useAuthStore();
  const chat = useChatStore();
  whenever(() => auth.matrixReady && chat.roomsInitialized, sendAll, { immediate: true, once: true });

  async function sendAll(): Promise<void> {
    const record = localStorage.getItem(RECORD);
    localStorage.removeItem(RECORD); // first: another tab may be starting, too
    for (const { roomId, content } of parse(record))
      if (chat.storedRoomMap.has(roomId)) await sendText(roomId, content);
  }
}

function parse(record: string | null): { roomId: string; content: string }[] {
  try {
    const entries: unknown = JSON.parse(record ?? "[]");
    return Array.isArray(entries) ? entries.filter((entry) => typeof entry?.content === "string") : [];
  } catch {
    return [];
  }
}
