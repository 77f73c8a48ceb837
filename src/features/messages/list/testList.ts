/** For browser tests and benchmarks: the list with a database of long chats that are completely loaded. */
import { createPinia } from "pinia";
import { createApp, h, ref } from "vue";
import { incoming, ME, PEER } from "#entities/chat/db/testSetup";
import { deleteChatDb, initChatDb } from "#entities/chat/kit/index";
import { leaveChat, useChatStore, type ChatStore } from "#entities/chat/store/index";
import { MessageList } from "./index";

export const MINUTE = 60_000;
const BATCH = 2000;

export function openMessageList() {
  document.body.innerHTML = `<main style="display: grid; grid-template: 100% / 100%; height: 600px"></main>`;
  const list = ref<InstanceType<typeof MessageList>>();
  const app = createApp(() => h(MessageList, { ref: list }));
  app.use(createPinia());
  const chat: ChatStore = app.runWithContext(useChatStore);
  const kit = initChatDb(ME, async () => null);
  chat.setChatDbKit(kit);
  chat.bindAccountKeys(ME);
  app.mount("main");

  /** Messages of all lengths, one each minute from `start` on: "Message 1", "Message 2" … */
  async function fill(roomId: string, count: number, start: number): Promise<void> {
    const message = (n: number) => {
      const content = `Message ${n}. ${"Words that make it long enough for some lines. ".repeat((n * n) % 13)}`;
      const details = {
        roomId,
        eventId: `$${roomId}${n}`,
        senderId: n % 5 < 2 ? ME : PEER,
        timestamp: start + n * MINUTE,
      };
      return kit.eventWriter.toLocalMessage(incoming({ content, ...details }));
    };
    for (let done = 0; done < count; done += BATCH)
      await kit.db.messages.bulkAdd(Array.from({ length: Math.min(BATCH, count) }, (_, i) => message(done + i + 1)));
    await kit.history.changeGaps(roomId, () => []);
  }
  async function end(): Promise<void> {
    app.unmount();
    app.runWithContext(leaveChat);
    await deleteChatDb();
  }
  return { chat, kit, list, fill, end };
}
