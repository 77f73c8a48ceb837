import "#shared/lib/loading/polyfills";
import { createPinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { createApp, type App } from "vue";
import { createMemoryHistory, createRouter } from "vue-router";
import { incoming, ME } from "#entities/chat/db/testSetup";
import { deleteChatDb, initChatDb } from "#entities/chat/kit/index";
import { leaveChat, useChatStore } from "#entities/chat/store/index";
import { useChannelStore } from "#entities/platform/channels/index";
import { hexEncodeName } from "#entities/platform/hexName";
import ChatPage from "./ChatPage.vue";

let app: App;
let chat: ReturnType<typeof useChatStore>;

beforeEach(async () => {
  await page.viewport(1400, 900);
  app = createApp(ChatPage);
  app.config.performance = true;
  const routes = [{ path: "/:any*", component: ChatPage }];
  app.use(createPinia()).use(createRouter({ history: createMemoryHistory(), routes }));
  chat = app.runWithContext(useChatStore);
  const kit = initChatDb(ME, async () => undefined);
  await kit.db.messages.add(kit.eventWriter.toLocalMessage(incoming({ roomId: "!0", content: "Hello" })));
  chat.setChatDbKit(kit);
  const room = { isGroup: true, members: [], membership: "join" as const, unreadCount: 0, updatedAt: 1 };
  for (const n of [0, 1]) void chat.addRoom({ ...room, id: `!${n}`, name: `Room ${n}` });
  document.body.innerHTML = `<main style="display: grid; height: 900px"></main>`;
  app.mount("main");
});
afterEach(async () => {
  app.unmount();
  leaveChat();
  await deleteChatDb();
});

test("an opened conversation replaces the channel, and a page that covers both", async () => {
  app.runWithContext(useChannelStore).setActiveChannel("PNews");
  await page.getByRole("button", { name: "New group" }).click();
  await expect.element(page.getByRole("heading", { name: "New Group" })).toBeVisible();
  chat.setActiveRoom("!0");
  await expect.element(page.getByText("Hello")).toBeVisible();
});

test("the searched text is highlighted in the chat of a result until the user writes there", async () => {
  const [{ eventId }] = await chat.chatDbKitRef!.db.messages.toArray();
  chat.openAtMessage("!0", eventId!, "hell");
  const highlighted = page.getByText("Hell", { exact: true });
  await expect.element(highlighted).toBeVisible();
  await page.getByRole("textbox", { name: "Message" }).fill("Hello again");
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByRole("log").getByText("Hello again")).toBeVisible();
  await expect.element(highlighted).not.toBeInTheDocument();
});

test("the sender of an invitation can be blocked before the user accepts it", async () => {
  const address = "P".padEnd(34, "a");
  const block = vi.spyOn(chat, "blockPerson").mockResolvedValue(true);
  const room = { isGroup: false, members: [hexEncodeName(address)], unreadCount: 0, updatedAt: 1 };
  await chat.addRoom({ ...room, id: "!invited", name: "Pushy", membership: "invite" });
  chat.setActiveRoom("!invited");
  await page.getByRole("button", { name: "Information" }).click();
  await page.getByRole("button", { name: "More" }).click();
  await page.getByRole("menuitem", { name: "Block user" }).click();
  await page.getByRole("button", { name: "Block user" }).click();
  expect(block).toHaveBeenCalledExactlyOnceWith(address, "!invited");
});

test("at double text size, the header still fits the name and the status below it", async () => {
  document.documentElement.style.fontSize = "200%";
  chat.setActiveRoom("!0");
  const line = page.getByRole("paragraph");
  await expect.element(line).toHaveTextContent("Connecting...");
  const header = line.element().closest("header")!;
  expect(header.scrollHeight).toBeLessThanOrEqual(header.clientHeight);
  document.documentElement.style.fontSize = "";
});

test("typing renders neither the messages nor the rows of the sidebar again", async () => {
  chat.setActiveRoom("!0");
  await expect.element(page.getByText("Hello")).toBeVisible();
  await userEvent.click(page.getByRole("textbox", { name: "Message" }));
  await userEvent.keyboard("a");
  await expect.element(page.getByRole("button", { name: "Send" })).toBeVisible();

  const measures: string[] = [];
  const observer = new PerformanceObserver((list) => measures.push(...list.getEntries().map(({ name }) => name)));
  observer.observe({ type: "measure" });
  const letters = "and ten more letters";
  await userEvent.keyboard(letters);
  const countOf = (name: RegExp) => measures.filter((entry) => name.test(entry)).length;
  await expect.poll(() => countOf(/<MessageComposer> render/)).toBeGreaterThanOrEqual(letters.length);
  // a late change of other data may render a row once
  expect(countOf(/(Row|Bubble)> render/)).toBeLessThan(letters.length / 2);
  observer.disconnect();
});
