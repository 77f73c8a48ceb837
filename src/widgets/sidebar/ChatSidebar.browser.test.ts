import { createPinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { createApp, h, nextTick, type App } from "vue";
import { drafts, useDraftsOf } from "#entities/chat/drafts/index";
import { leaveChat, useChatStore, type ChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { setChannelStorage, useChannelStore, type FeedPost } from "#entities/platform/channels/index";
import { useUserStore } from "#entities/platform/profiles/index";
import { hexEncodeName } from "#entities/platform/hexName";
import { useSidebarTabs } from "./sidebarTabs";
import { useToast } from "#shared/lib/page/toast";
import ChatSidebar from "./ChatSidebar.vue";

const ANNA = `PAnna${"a".repeat(29)}`;
const opened = vi.fn();
let app: App;
let chat: ChatStore;

const idOf = (name: string) => `!${name}:localhost`;

function addRoom(name: string, time: number, given: Partial<DisplayRoom> = {}): void {
  const id = idOf(name);
  void chat.addRoom({
    id,
    name,
    isGroup: true,
    members: [],
    membership: "join",
    unreadCount: 0,
    updatedAt: time,
    lastMessagePreview: "Hi",
    lastMessageTimestamp: time,
    ...given,
  });
}

async function addChannel(): Promise<void> {
  const lastContent = { time: 3.5, caption: "News" } as FeedPost; // in seconds: between "Lake house" and "Anna"
  const stored = { address: "PNews", name: "News", avatar: "", lastContent, syncOrder: 0, updatedAt: 0 };
  setChannelStorage({ getAll: async () => [stored], replaceAll: async () => {} });
  await app.runWithContext(useChannelStore).hydrateFromDatabase();
}

beforeEach(async () => {
  await page.viewport(400, 700);
  document.body.replaceChildren(document.createElement("main"));
  opened.mockReset();
  app = createApp(() => h(ChatSidebar, { onSelectRoom: opened, style: "height: 700px" }));
  app.config.performance = true;
  app.use(createPinia());
  chat = app.runWithContext(useChatStore);
  const anna = { address: ANNA, name: "Anna", image: "", about: "", site: "", language: "" };
  app.runWithContext(useUserStore).setUser(ANNA, anna);
  for (let n = 1; n <= 200; n++) addRoom(`Room ${n}`, 1000 - n);
  addRoom("Lake house", 4000, { unreadCount: 2 });
  addRoom("#4f2a", 3000, { isGroup: false, members: [hexEncodeName(ANNA)] });
  addRoom("Reading club", 2000, { membership: "invite" });
  useDraftsOf("PMe");
  app.mount("main");
});
afterEach(() => {
  vi.restoreAllMocks();
  useSidebarTabs().setTab("chats");
  app.unmount();
  leaveChat();
});

const row = (name: string) => page.getByRole("listitem", { name });
const button = (name: string) => page.getByRole("button", { name, exact: true });
const tab = (name: string) => page.getByRole("tab", { name });
const rows = () =>
  page
    .getByRole("listitem")
    .elements()
    .map((element) => element.ariaLabel);
const focused = () => document.activeElement?.ariaLabel;

test("each folder lists its rooms, and only those near the viewport are rendered", async () => {
  const newest = ["Lake house, 2 unread messages", "Anna", "Reading club", "Room 1"];
  await expect.poll(() => rows().slice(0, 4)).toEqual(newest);
  expect(rows().length).toBeLessThan(30);
  page.getByRole("list", { name: "Chats" }).element().scrollTo(0, 5000);
  await expect.element(row("Room 75")).toBeVisible();
  await tab("Personal").click();
  await expect.poll(rows).toEqual(["Anna"]);
  await tab("All").click();
  await expect.element(row("Room 75")).toBeVisible();
  await tab("Invites 1").click();
  await expect.poll(rows).toEqual(["Reading club"]);
  await page.getByRole("searchbox").fill("Anna");
  addRoom("Reading club", 2000); // no invitation is left
  await page.getByRole("searchbox").fill("");
  await expect.element(tab("All")).toHaveAttribute("aria-selected", "true");
  await expect.element(row("Room 75")).toBeVisible();
});

test("a folder is shown even if its list gets the focus while it slides in", async () => {
  await tab("Personal").click();
  const pager = document.querySelector(".pager")!;
  await expect.poll(() => pager.scrollLeft, { interval: 5 }).toBeGreaterThan(40);
  pager.querySelector<HTMLElement>(":not([inert]) > [role=list]")!.focus();
  await expect.poll(rows).toEqual(["Anna"]);
  expect(focused()).toBe("Anna");
});

test("a chat can be clicked as soon as the list has been scrolled to it", async () => {
  await expect.element(row("Lake house")).toBeVisible();
  const list = page.getByRole("list", { name: "Chats" }).element();
  const isScrolled = new Promise((resolve) => list.addEventListener("scroll", resolve, { once: true }));
  list.scrollTo(0, 300);
  await isScrolled;
  await nextTick();
  expect(document.elementFromPoint(200, 400)!.closest("[role=listitem]")).not.toBeNull();
});

test("on a new device, a note below the channels says that the chats are still loading", async () => {
  app.unmount();
  leaveChat();
  app = createApp(ChatSidebar).use(createPinia());
  await addChannel();
  app.mount("main");
  await expect.element(row("News")).toBeVisible();
  await expect.element(page.getByText("Loading your chats")).toBeVisible();
});

test("a draft renders no row again, and a typing member only the row of that room", async () => {
  await row("Anna").click();
  await expect.poll(() => opened.mock.calls.length).toBe(1);
  const rendered: string[] = [];
  const observer = new PerformanceObserver((list) => rendered.push(...list.getEntries().map(({ name }) => name)));
  observer.observe({ type: "measure" });
  drafts.set(idOf("#4f2a"), "H");
  await nextTick();
  chat.setTypingUsers(idOf("Lake house"), [ANNA]);
  await expect.element(row("Lake house")).toHaveTextContent("Anna is typing...");
  await expect.poll(() => rendered.filter((name) => name === "<RoomRow> render")).toHaveLength(1);
  observer.disconnect();
});

test("Tab reaches the list once, arrow keys move between the rows, and each row has a menu", async () => {
  await expect.element(row("Lake house")).toBeVisible(); // else the list could begin with the channel
  await addChannel();
  await tab("All").click();
  await userEvent.keyboard("{Tab}");
  expect(focused()).toMatch("Lake house");
  await userEvent.keyboard("{ArrowDown}{ArrowDown}{ArrowUp}{ArrowUp}");
  expect(focused()).toMatch("Lake house");
  await userEvent.keyboard("{ArrowDown}{ArrowDown}{Enter}");
  expect(chat.activeRoomId).toBe(idOf("#4f2a"));
  await userEvent.keyboard("{Tab}{Shift>}{Tab}{/Shift}");
  expect(focused()).toBe("Anna");
  for (let time = 1; time <= 2; time++) {
    document.activeElement!.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true }));
    await expect.element(page.getByRole("menu")).toBeVisible();
    await userEvent.keyboard("{Escape}");
    await expect.element(page.getByRole("menu")).not.toBeInTheDocument();
    expect(focused()).toBe("Anna");
  }
  await userEvent.keyboard("{Shift>}{Tab}{/Shift}");
  expect(document.activeElement?.role).toBe("tab");
});

test("deleting a group only leaves it, and its only administrator gets a warning", async () => {
  vi.spyOn(chat, "roomRights").mockReturnValue({ isLastAdministrator: true } as ReturnType<ChatStore["roomRights"]>);
  const left = vi.spyOn(chat, "deleteChat").mockResolvedValue(true);
  const removedForAll = vi.spyOn(chat, "removeRoom").mockResolvedValue(true);
  await row("Lake house").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  const warning = expect.stringContaining("You are its only administrator");
  await expect.element(page.getByRole("dialog")).toHaveAccessibleDescription(warning);
  await page.getByRole("dialog").getByRole("button", { name: "Delete" }).click();
  expect(left).toHaveBeenCalledExactlyOnceWith(idOf("Lake house"));
  expect(removedForAll).not.toHaveBeenCalled();
});

async function startTouch(name: string): Promise<() => Promise<unknown>> {
  await expect.element(row(name)).toBeVisible();
  const { x, y } = row(name).element().getBoundingClientRect();
  const frame = frameElement!.getBoundingClientRect();
  const touchPoints = [{ x: frame.x + x + 50, y: frame.y + y + 30 }];
  await cdp().send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints });
  return () => cdp().send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
}

test("a tap opens the room that was touched, even if another one has moved there meanwhile", async () => {
  await expect.element(row("Anna")).toBeVisible();
  const finger = { bubbles: true, pointerType: "touch", isPrimary: true };
  for (const type of ["pointerdown", "pointerup"]) row("Anna").element().dispatchEvent(new PointerEvent(type, finger));
  addRoom("News", 5000);
  await expect.poll(() => rows()[0]).toBe("News");
  row("News")
    .element()
    .dispatchEvent(new MouseEvent("click", { bubbles: true, detail: 1 }));
  expect(chat.activeRoomId).toBe(idOf("#4f2a"));
});

test("a screen reader's click opens its own row, and dragging the mouse to another row opens nothing", async () => {
  await expect.element(row("Anna")).toBeVisible();
  const [anna, lake] = [row("Anna").element(), row("Lake house").element()];
  const click = (detail: number) => lake.dispatchEvent(new MouseEvent("click", { bubbles: true, detail }));
  anna.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true, pointerType: "touch" }));
  click(0); // by a screen reader
  expect(chat.activeRoomId).toBe(idOf("Lake house"));
  click(1); // of the touch: older versions of Safari don't report the pointer of a click
  expect(chat.activeRoomId).toBe(idOf("#4f2a"));
  chat.setActiveRoom(null);
  await userEvent.dragAndDrop(row("Anna"), row("Lake house"));
  expect(chat.activeRoomId).toBeNull();
});

test("the invitation button glows from time to time, and is not animated in between", async () => {
  const glow = () => button("Invite").element().getAnimations({ subtree: true }).length;
  await expect.poll(glow, { timeout: 20_000 }).toBe(1);
  await expect.poll(glow).toBe(0);
});

test("a finger held on a room selects it, and lifting the finger keeps it selected", async () => {
  const lift = await startTouch("Anna");
  await expect.element(page.getByText("Selected: 1")).toBeVisible();
  await expect.element(button("Add name")).toBeVisible();
  await lift();
  await row("Lake house").click();
  await expect.element(page.getByText("Selected: 2")).toBeVisible();
  await button("Mute").click();
  await expect.poll(() => [...chat.mutedRoomIds]).toEqual([idOf("#4f2a"), idOf("Lake house")]);
  await expect.element(page.getByRole("searchbox")).toBeVisible();
  expect(opened).not.toHaveBeenCalled();
});

test("a pen held on a room selects it, and lifting the pen keeps it selected", async () => {
  await expect.element(row("Anna")).toBeVisible();
  const { x, y } = row("Anna").element().getBoundingClientRect();
  const frame = frameElement!.getBoundingClientRect();
  const pen = { x: frame.x + x + 50, y: frame.y + y + 30, button: "left", clickCount: 1, pointerType: "pen" } as const;
  await cdp().send("Input.dispatchMouseEvent", { type: "mousePressed", ...pen });
  await expect.element(page.getByText("Selected: 1")).toBeVisible();
  await cdp().send("Input.dispatchMouseEvent", { type: "mouseReleased", ...pen });
  await row("Lake house").click();
  await expect.element(page.getByText("Selected: 2")).toBeVisible();
});

test("a finger that stops the scrolling list and rests there selects nothing", async () => {
  await expect.element(row("Anna")).toBeVisible();
  const anna = row("Anna").element();
  const finger = new PointerEvent("pointerdown", { bubbles: true, pointerType: "touch", isPrimary: true });
  const list = page.getByRole("list", { name: "Chats" }).element();
  list.addEventListener("scroll", () => anna.dispatchEvent(finger), { once: true });
  list.scrollTo(0, 10);
  await new Promise((resolve) => setTimeout(resolve, 800));
  expect(page.getByText("Selected: 1").query()).toBeNull();
});

test("the search finds rooms by their members, and an error is shown if no chat can be opened", async () => {
  await page.getByRole("searchbox").fill("ann");
  await expect.element(page.getByRole("list", { name: "Chats" })).toHaveTextContent("Anna");
  await page.getByRole("list", { name: "Users" }).getByRole("button").click();
  await expect.poll(() => useToast().message.value).toBe("Couldn't open the chat");
  await page.getByRole("list", { name: "Chats" }).getByRole("button").click();
  expect(chat.activeRoomId).toBe(idOf("#4f2a"));
  await expect.element(row("Lake house")).toBeVisible();
});

test("the contacts are the users with whom there is a direct chat", async () => {
  await button("Contacts").click();
  await expect.poll(rows).toEqual(["Anna"]);
  await button("Search contacts...").click();
  await userEvent.keyboard("lake");
  await expect.element(page.getByText("No contacts found")).toBeVisible();
  await button("Clear search").click();
  await row("Anna").click();
  expect([chat.activeRoomId, opened.mock.calls.length]).toEqual([idOf("#4f2a"), 1]);
});

test("an error is shown if the invitation link can't be copied", async () => {
  vi.spyOn(navigator.clipboard, "writeText").mockRejectedValue(new Error("denied"));
  vi.spyOn(document, "execCommand").mockReturnValue(false);
  await button("Invite").click();
  await button("Copy Link").click();
  await expect.poll(() => useToast().message.value).toBe("Failed to copy link");
});
