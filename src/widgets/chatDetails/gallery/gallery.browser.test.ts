import { createPinia, getActivePinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { createApp, h, type App } from "vue";
import type { IncomingMessage } from "#entities/chat/db/index";
import { incoming, ME, PEER, ROOM } from "#entities/chat/db/testSetup";
import { deleteChatDb, initChatDb, type ChatDbKit } from "#entities/chat/kit/index";
import { leaveChat, useChatStore, type ChatStore } from "#entities/chat/store/index";
import ChatInfoGallery from "./ChatInfoGallery.vue";

const HOUR = 3_600_000;
const START = new Date(2025, 0, 15).getTime();

let app: App;
let kit: ChatDbKit;
let chat: ChatStore;
let downloads: Set<string>;
const goToMessage = vi.fn();

/** With `gap`, earlier messages are still on the server. */
async function open(messages: Partial<IncomingMessage>[], { gap = false } = {}): Promise<void> {
  const rows = messages.map((message, i) => incoming({ timestamp: START + i * HOUR, ...message }));
  await kit.db.messages.bulkAdd(rows.map((row) => kit.eventWriter.toLocalMessage(row)));
  await kit.history.changeGaps(ROOM, () => (gap ? [{ after: 0, before: START, token: "older" }] : []));
  chat.setActiveRoom(ROOM);
  app = createApp(() => h(ChatInfoGallery, { onGoToMessage: goToMessage }));
  app.use(getActivePinia()!).mount(document.querySelector("main")!);
}

const media = (type: "image" | "video", n: number): Partial<IncomingMessage> => ({
  eventId: `$${n}`,
  type,
  senderId: n % 2 ? ME : PEER,
  fileInfo: { name: `${n}`, type: type === "image" ? "image/gif" : "video/webm", size: 9, url: `mxc://s/${type}${n}` },
});

beforeEach(async () => {
  await page.viewport(360, 700);
  document.body.innerHTML = `<main style="display: flex; height: 680px"></main>`;
  setActivePinia(createPinia());
  chat = useChatStore();
  kit = initChatDb(ME, async () => null);
  chat.setChatDbKit(kit);
  chat.bindAccountKeys(ME);
  const canvas = new OffscreenCanvas(30, 20);
  canvas.getContext("2d")!.fillRect(0, 0, 30, 20);
  const picture = await canvas.convertToBlob();
  downloads = new Set();
  const real = fetch;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (url, options) => {
    if (`${url as string}`.endsWith("/versions")) return Response.json({ versions: [] });
    const [file] = /(image|video)\d+$/.exec(`${url as string}`) ?? [];
    if (!file) return real(url, options);
    downloads.add(file);
    return new Response(picture);
  });
});
afterEach(async () => {
  app.unmount();
  leaveChat();
  await deleteChatDb();
  vi.restoreAllMocks();
});

const tiles = () =>
  [...document.querySelectorAll<HTMLElement>("main button")].filter((b) => b.ariaLabel?.match(/^(Photo|Video)/));
const inView = () => tiles().filter((tile) => tile.getBoundingClientRect().top < 680);

test("of 500 pictures and videos, only those near the viewport are rendered, and no video is downloaded", async () => {
  await open(Array.from({ length: 500 }, (_, i) => media(i % 5 ? "image" : "video", i)));
  const lacksPicture = (tile: HTMLElement) => tile.ariaLabel!.startsWith("Photo") && !tile.querySelector("img");
  await expect.poll(() => inView().length > 10 && !inView().some(lacksPicture)).toBe(true);
  expect(tiles().length).toBeLessThanOrEqual(3 * inView().length);
  expect(downloads.size).toBeLessThanOrEqual(2 * inView().length);
  expect([...downloads].filter((file) => file.startsWith("video"))).toEqual([]);

  const month = document.querySelector("h2")!;
  expect(month.textContent).toBe("February 2025");
  const scroller = month.closest("[style*=overflow-y]")!;
  await expect
    .poll(() => {
      scroller.scrollTop = scroller.scrollHeight;
      return tiles().at(-1)?.ariaLabel;
    })
    .toBe("Video, Jan 15, 2025");
});

test("a picture can be enlarged, found in the conversation, and deleted", async () => {
  await open([1, 2, 3].map((n) => media("image", n)));
  await page
    .getByRole("button", { name: /^Photo/ })
    .nth(1)
    .click();
  await expect.element(page.getByText("2 / 3")).toBeVisible();
  await userEvent.keyboard("{Escape}");
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();

  await page
    .getByRole("button", { name: /^Photo/ })
    .nth(1)
    .click({ button: "right" });
  await expect.element(page.getByRole("menuitem", { name: "Forward" })).toBeVisible();
  await expect.element(page.getByRole("menuitem", { name: "Delete" })).not.toBeInTheDocument(); // another person has sent it
  await page.getByRole("menuitem", { name: "Go to message" }).click();
  expect(goToMessage).toHaveBeenCalledWith("$2");

  await page
    .getByRole("button", { name: /^Photo/ })
    .first()
    .click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("button", { name: "Delete for me" }).click();
  await expect.poll(() => tiles().length).toBe(2);
});

test("files, links and voice messages have their own tabs, and new ones appear there", async () => {
  const fileInfo = { name: "Plan.pdf", type: "application/pdf", size: 2048, url: "mxc://s/plan" };
  await open([{ type: "file", fileInfo }, { content: "See www.lake.example" }, { content: "No link" }]);
  await expect.element(page.getByText("No photos or videos yet")).toBeVisible();
  await page.getByRole("tab", { name: "Files" }).click();
  await expect.element(page.getByRole("button", { name: /^Plan.pdf 2.0 KB/ })).toBeVisible();
  await userEvent.keyboard("{ArrowRight}");
  await expect
    .element(page.getByRole("link", { name: /^www.lake.example/ }))
    .toHaveAttribute("href", "https://www.lake.example");
  await userEvent.keyboard("{ArrowRight}");
  await expect.element(page.getByText("No voice messages yet")).toBeVisible();
  await kit.eventWriter.writeMessage(incoming({ type: "audio", fileInfo: { ...fileInfo, type: "audio/ogg" } }));
  await expect.element(page.getByRole("button", { name: "Today" })).toBeVisible();
});

test("older messages are requested from the server while the gallery is open, and again after an error", async () => {
  let time = START;
  const fetchHistory = vi.spyOn(chat.service, "fetchHistory").mockRejectedValueOnce(new Error("offline"));
  await open([{ content: "Hello" }], { gap: true });
  await expect.element(page.getByRole("alert")).toBeVisible();
  fetchHistory.mockImplementation(async () => {
    const event = {
      type: "m.room.member",
      event_id: `$e${time}`,
      sender: "@a:s",
      content: {},
      origin_server_ts: --time,
    };
    return { events: [event], end: `before ${time}` };
  });
  await page.getByRole("button", { name: "Retry" }).click();
  await expect.poll(() => fetchHistory.mock.calls.length).toBeGreaterThan(4);
  app.unmount();
  const readOlder = () => chat.readOlderMessages(ROOM, START); // waits for the last request of the gallery
  await readOlder();
  const { length } = fetchHistory.mock.calls;
  await readOlder();
  expect(fetchHistory.mock.calls.length).toBe(length + 1);
});
