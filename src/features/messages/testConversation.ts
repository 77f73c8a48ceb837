/** For browser tests: a conversation with one message of each side. The account's server can't be reached. */
import { createPinia } from "pinia";
import { page, type Locator } from "vitest/browser";
import { createApp, h, type VNodeChild } from "vue";
import { incoming, ME, ROOM } from "#entities/chat/db/testSetup";
import { deleteChatDb, initChatDb } from "#entities/chat/kit/index";
import { leaveChat, useChatStore, type ChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { useToast } from "#shared/lib/page/toast";
import Toast from "#shared/ui/Toast.vue";
import { MessageRow } from "./row/index";

const THEIRS = { eventId: "$theirs", content: "Who takes care of the boats?" };
const OWN = {
  eventId: "$own",
  senderId: ME,
  content: "Booked! @PAnnaAnnaAnnaAnnaAnnaAnnaAnnaAnnas:Anna has the key",
};

export const rowWith = (text: string): Locator => page.getByRole("listitem").filter({ hasText: text });

export const roomOf = (id: string, name: string, isGroup = true): DisplayRoom => ({
  id,
  name,
  isGroup,
  members: [],
  membership: "join",
  unreadCount: 0,
  updatedAt: 1,
});

/** `rest` renders what is below the messages. */
export async function openConversation(rest: (chat: ChatStore) => VNodeChild = () => null) {
  document.body.replaceChildren(document.createElement("main"));
  const { message: notice } = useToast();
  notice.value = "";
  const position = { isGroup: false, startsRun: true, endsRun: true };
  const app = createApp(() => [
    h("button", "Before"),
    h("ul", { style: "margin: 0 auto; padding: 0; max-width: 600px" }, [
      chat.timeline.messages.map((message) => h(MessageRow, { key: message.id, item: { message, ...position } })),
    ]),
    rest(chat),
    h(Toast, { message: notice.value, show: !!notice.value }), // shown until the next one, for slow tests
  ]);
  app.use(createPinia());
  const chat: ChatStore = app.runWithContext(useChatStore);
  const kit = initChatDb(ME, async () => null);
  chat.setChatDbKit(kit);
  chat.bindAccountKeys(ME);
  chat.addRoom(roomOf(ROOM, "Lake house"));
  await kit.eventWriter.writeMessage(incoming(THEIRS));
  await kit.eventWriter.writeMessage(incoming(OWN));
  chat.setActiveRoom(ROOM);
  app.mount("main");
  async function end(): Promise<void> {
    app.unmount();
    app.runWithContext(leaveChat);
    await deleteChatDb();
    await page.viewport(800, 600);
  }
  return { chat, end };
}
