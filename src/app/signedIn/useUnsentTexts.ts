/** Sends texts that an earlier version has stored unsent, once their room is loaded. Texts for other accounts' rooms wait. */
import { watch } from "vue";
import { sendText } from "#entities/chat/actions/index";
import { useChatStore } from "#entities/chat/store/index";
import { storeIfSpace } from "#shared/lib/storage/storageQuota";

const RECORD = "merelin-chat:offline-queue";

interface Entry {
  roomId: string;
  content: string;
}

export function useUnsentTexts(): void {
  const chat = useChatStore();
  const isKnown = ({ roomId }: Entry) => chat.storedRoomMap.has(roomId);
  watch(() => read().filter(isKnown), sendAll, { immediate: true });

  async function sendAll(entries: Entry[]): Promise<void> {
    if (!entries.length) return;
    write(read().filter((entry) => !isKnown(entry))); // removed before sending: another tab may start at the same time
    for (const entry of entries) if (!(await sendText(entry.roomId, entry.content))) write([...read(), entry]);
  }
}

function read(): Entry[] {
  try {
    const entries: unknown = JSON.parse(localStorage.getItem(RECORD) ?? "[]");
    return Array.isArray(entries) ? entries.filter((entry) => typeof entry?.content === "string") : [];
  } catch {
    return [];
  }
}

function write(entries: Entry[]): void {
  if (entries.length) storeIfSpace(RECORD, JSON.stringify(entries));
  else localStorage.removeItem(RECORD);
}
