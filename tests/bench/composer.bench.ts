import "#shared/lib/loading/polyfills";
import { createPinia } from "pinia";
import { expect, it } from "vitest";
import { page } from "vitest/browser";
import { createApp, nextTick } from "vue";
import { createMemoryHistory, createRouter } from "vue-router";
import type { IncomingMessage } from "#entities/chat/db/index";
import { deleteChatDb, initChatDb } from "#entities/chat/kit/index";
import { leaveChat, useChatStore } from "#entities/chat/store/index";
import ChatPage from "#pages/chat/ChatPage.vue";
import { sleep } from "#shared/lib/async/timeout";
import { medianTime, withinBound } from "./measure";

const ROOMS = 200;
const MESSAGES = 300;
const LETTERS = 100;
const LONG_TEXT = 20_000;

const messageOf = (n: number): IncomingMessage => ({
  eventId: `$${n}`,
  roomId: "!0",
  senderId: "PPeer",
  content: `Text ${n}`,
  timestamp: 1e12 + n * 1000,
  type: "text",
});

it("typing a letter with many rooms and messages on the page", async (context) => {
  await page.viewport(1400, 900);
  const app = createApp(ChatPage);
  const routes = [{ path: "/:any*", component: ChatPage }];
  app.use(createPinia()).use(createRouter({ history: createMemoryHistory(), routes }));
  const chat = app.runWithContext(useChatStore);
  const kit = initChatDb("bench-composer", async () => undefined);
  await kit.db.messages.bulkAdd(
    Array.from({ length: MESSAGES }, (_, n) => kit.eventWriter.toLocalMessage(messageOf(n))),
  );
  chat.setChatDbKit(kit);
  const room = { isGroup: true, members: [], membership: "join" as const, unreadCount: 0 };
  for (let n = 0; n < ROOMS; n++) void chat.addRoom({ ...room, id: `!${n}`, name: `Room ${n}`, updatedAt: 1e12 - n });
  chat.setActiveRoom("!0");
  const root = document.body.appendChild(document.createElement("main"));
  root.style.cssText = "display: grid; height: 900px";
  app.mount(root);
  await expect.element(page.getByText("Text 299")).toBeVisible();
  const field = page.getByRole("textbox", { name: "Message" }).element() as HTMLTextAreaElement;
  field.focus();

  /** Types the letters, and waits until the page has its new layout. */
  async function type(letters: string): Promise<void> {
    document.execCommand("insertText", false, letters);
    await nextTick();
    document.body.getBoundingClientRect();
  }
  await type("a");
  await sleep(500); // the list renders the rows outside the viewport a little later

  withinBound(context, "a letter in an empty composer", await medianTime(() => type("a"), LETTERS), 4);

  await type("long ".repeat(LONG_TEXT / 5));
  withinBound(context, `a letter in a text of ${LONG_TEXT} letters`, await medianTime(() => type("a"), LETTERS), 16);
  app.unmount();
  leaveChat();
  await deleteChatDb();
});
