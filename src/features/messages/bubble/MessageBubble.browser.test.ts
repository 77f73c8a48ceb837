import { createPinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { createApp, h, shallowRef, type App } from "vue";
import { endPoll, react, removeMessages, retry, vote } from "#entities/chat/actions/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { useUserStore } from "#entities/platform/profiles/index";
import { loadCurrentTexts } from "#shared/i18n/index";
import { MessageBubble, SystemLine } from "./index";

vi.mock("#entities/chat/actions/index", () => ({
  cancel: vi.fn(),
  endPoll: vi.fn(),
  react: vi.fn(),
  removeMessages: vi.fn(),
  retry: vi.fn(),
  sendCallLink: vi.fn(),
  vote: vi.fn(),
}));
vi.mock("#features/posts/index", () => ({ PostCard: () => h("article") }));

let app: App;
const jumps = vi.fn();

function publishName(address: string, name = address): void {
  const rest = { image: "", about: "", site: "", language: "", cachedAt: Date.now() };
  useUserStore().setUser(address, { address, name, ...rest });
}

/** Returns the shown messages, which the test can change. */
function show(...given: Partial<DisplayMessage>[]) {
  return showIn({ isGroup: false }, given);
}

function showIn({ isGroup }: { isGroup: boolean }, given: Partial<DisplayMessage>[]) {
  const messages = shallowRef(
    given.map((details, i): DisplayMessage => ({
      id: `$${i}`,
      _key: `key${i}`,
      roomId: "!room",
      senderId: "Boris",
      content: "Hello",
      timestamp: Date.UTC(2026, 0, 5, 12),
      status: "sent",
      type: "text",
      ...details,
    })),
  );
  const props = { isGroup, startsRun: true, endsRun: true, onJump: jumps };
  const rows = () => messages.value.map((message) => h("li", h(MessageBubble, { message, ...props })));
  app = createApp(() => h("ul", rows()));
  app.use(createPinia());
  useChatStore().accountAddress = "Alice";
  for (const name of ["Alice", "Boris", "Cara"]) publishName(name);
  app.mount(document.querySelector("main")!);
  return messages;
}

beforeEach(async () => {
  await loadCurrentTexts();
  vi.clearAllMocks();
  document.body.replaceChildren(document.createElement("main"));
});
afterEach(() => app.unmount());

const row = (text: string | RegExp) => page.getByRole("listitem").filter({ hasText: text });
const button = (name: string | RegExp) => page.getByRole("button", { name });

const file = { name: "rules.pdf", type: "application/pdf", size: 1536, url: "" };
const call = { callType: "voice", missed: true } as const;
const claimed = { txId: "ab", amount: 0.0000015, from: "Boris", to: "Alice", message: "Sent 0.0000015 NUVOT" };
const transferInfo = { ...claimed, proof: "mined" } as const;
const paidByAlice = { type: "transfer", senderId: "Alice", transferInfo } as const;

test.each<[string, Partial<DisplayMessage>, RegExp]>([
  ["a deleted message of any type", { deleted: true, type: "image", fileInfo: file }, /^This message was deleted$/],
  ["a message that is not decrypted yet", { content: "[encrypted]" }, /^Encrypted message/],
  ["a picture", { type: "image", fileInfo: { ...file, caption: "At the lake" } }, /Photo.*1\.5 KB.*At the lake/],
  ["a picture without details", { type: "image", content: "lake.jpg" }, /lake\.jpg/],
  [
    "a disguised program",
    { type: "file", fileInfo: { ...file, name: `rules.pdf${" ".repeat(99)}.exe` } },
    /1\.5 KB · EXE/,
  ],
  ["a file", { type: "file", fileInfo: file }, /rules\.pdf.*1\.5 KB · PDF/],
  ["an audio file", { type: "audio", fileInfo: { ...file, isVoice: false } }, /rules\.pdf/],
  ["a voice message", { type: "audio", fileInfo: { ...file, duration: 65 } }, /1:05/],
  [
    "a transfer with all digits and without the default comment",
    { type: "transfer", transferInfo },
    /0\.0000015 NUVOT.*Boris → AliceReceivedView/,
  ],
  ["a transfer that is not found yet", { type: "transfer", transferInfo: claimed }, /AliceBeing checked…\d/],
  [
    "the user's own transfer after a while",
    { ...paidByAlice, timestamp: 1, transferInfo: claimed },
    /may still arrive/,
  ],
  [
    "a transfer that does not exist",
    { type: "transfer", transferInfo: { ...claimed, proof: "missing" } },
    /This payment was not found/,
  ],
  [
    "a sent transfer whose message failed",
    { ...paidByAlice, status: "failed" },
    /Coins sent, message not delivered yet/,
  ],
  ["a long call", { type: "system", callInfo: { ...call, missed: false, duration: 3725 } }, /1:02:05/],
  ["a missed call", { type: "system", callInfo: call }, /Incoming call.*Missed/],
  ["an edited text", { edited: true }, /Hello.*edited/],
  ["a forwarded text", { forwardedFrom: { senderId: "x", senderName: "Cara" } }, /Forwarded from Cara.*Hello/],
])("shows %s", async (_, message, text) => {
  show(message);
  await expect.element(row(text)).toBeVisible();
});

test("only web addresses become links, and other text is shown unchanged", async () => {
  const id = "a".repeat(34);
  const text = `<b>www.boats.example</b> javascript:alert(1) http://127.0.0.1/ @${id}:Cara`;
  show({ content: text });
  const link = page.getByRole("link");
  await expect.element(link).toHaveAttribute("rel", "noopener noreferrer");
  await expect.element(link).toHaveAttribute("href", "https://www.boats.example");
  await expect.element(row(text.replace(`${id}:`, ""))).toBeVisible();
});

test("the first ten post links are replaced by the posts", async () => {
  const posts = Array.from({ length: 12 }, (_, i) => `merelin://post?s=${i.toString(16).repeat(64)}`);
  show({ content: `Look: ${posts.join("\n")}` });
  const addresses = () =>
    page
      .getByRole("link")
      .elements()
      .map((link) => link.getAttribute("href"));
  await expect
    .poll(addresses)
    .toEqual([
      expect.stringMatching(/^https:\/\/.*\/post\?s=a+$/),
      expect.stringMatching(/^https:\/\/.*\/post\?s=b+$/),
    ]);
  await expect.poll(() => page.getByRole("article").elements().length).toBe(10);
});

test("a very long text is collapsed until the user expands it", async () => {
  show({ content: `${"boats ".repeat(8000)}The end` });
  expect(row("boats").element().textContent.length).toBeLessThan(5000);
  await button("Read more").click();
  await expect.element(row("The end")).toBeVisible();
});

test("the writing direction of a text does not affect the time beside it", async () => {
  show({ content: "שלום Alice" });
  const text = page.getByText("שלום").element();
  expect(getComputedStyle(text).direction).toBe("rtl");
  expect(getComputedStyle(page.getByRole("time").element()).direction).toBe("ltr");
});

test("stacked accents don't cover other messages", async () => {
  const messages = show({ content: "Hello" }, {}, { content: "oo" });
  const first = () => page.screenshot({ element: row("Hello").first(), save: false });
  const before = await first();
  messages.value = messages.value.with(2, { ...messages.value[2], content: `o${"\u0301".repeat(99)}o` });
  await expect.element(row("\u0301")).toBeVisible();
  expect((await first()) === before).toBe(true);
});

test("clicking a quote jumps to its message, unless that was deleted", async () => {
  const replyTo = { id: "$old", senderId: "Cara", type: "image", content: "" } as const;
  show({ replyTo }, { replyTo: { ...replyTo, deleted: true } });
  await button("Reply: Cara, Photo").click();
  expect(jumps).toHaveBeenCalledExactlyOnceWith("$old");
  await expect.element(button("This message was deleted")).toBeDisabled();
});

test("clicking a reaction toggles it if the user may write", async () => {
  const reactions = { "👍": { count: 2, users: ["Alice", "Boris"] }, "🔥": { count: 1, users: ["Boris"] } };
  const [message] = show({ reactions }).value;
  await expect.element(button("👍 2")).toHaveAttribute("aria-pressed", "true");
  await expect.element(button("🔥 1")).toBeDisabled();
  Object.assign(useChatStore(), { activeRoomId: "!room", roomRights: () => ({ canWrite: true }) });
  await button("🔥 1").click();
  expect(react).toHaveBeenCalledExactlyOnceWith(message, "🔥");
});

test("a poll shows its results after the user has voted", async () => {
  const options = ["Tea", "Coffee", "Water"].map((text) => ({ id: text, text }));
  const votes = { Tea: ["Boris"], Coffee: ["Boris", "Cara"], Water: ["Dora"] };
  const poll: Partial<DisplayMessage> = {
    type: "poll",
    senderId: "Alice",
    pollInfo: { question: "What?", options, votes },
  };
  const messages = show(poll);
  const [message] = messages.value;
  await button("Tea").click();
  expect(vote).toHaveBeenCalledExactlyOnceWith(message, "Tea");
  expect(document.body.textContent).not.toContain("%");

  const voted = { ...message, pollInfo: { ...message.pollInfo!, myVote: "Tea" } };
  messages.value = [voted];
  await button("Tea 33%").click();
  expect(vote).toHaveBeenCalledOnce();
  await expect.element(row("3 votes")).toBeVisible();
  await button("End poll").click();
  expect(endPoll).not.toHaveBeenCalled();
  await page.getByRole("dialog").getByRole("button", { name: "End poll" }).click();
  expect(endPoll).toHaveBeenCalledExactlyOnceWith(voted);

  messages.value = [{ ...voted, pollInfo: { ...voted.pollInfo, ended: true } }];
  await expect.element(button(/Coffee/)).toBeDisabled();
  await expect.element(button("End poll")).not.toBeInTheDocument();
});

test("a failed message can be sent again, or deleted if its data is lost", async () => {
  const [message] = show({ senderId: "Alice", status: "failed" }).value;
  vi.mocked(retry).mockResolvedValue(false);
  await button("Tap to retry").click();
  expect(retry).toHaveBeenCalledExactlyOnceWith(message);
  await button("Delete").click();
  expect(removeMessages).toHaveBeenCalledExactlyOnceWith([message], false);
});

test("the retry button is on an unsent picture, and below a sent one whose new caption failed", async () => {
  const picture = { type: "image", senderId: "Alice", status: "failed", fileInfo: file } as const;
  const messages = show({ ...picture, id: "key0" });
  await expect.element(button("Retry")).toBeVisible();
  await expect.element(button("Tap to retry")).not.toBeInTheDocument();
  messages.value = [{ ...messages.value[0], id: "$sent" }];
  await button("Tap to retry").click();
  expect(retry).toHaveBeenCalledExactlyOnceWith(messages.value[0]);
});

test("a group shows the sender's name, and a neutral one if only the id is known", async () => {
  showIn({ isGroup: true }, [
    {},
    { senderId: "f".repeat(40), content: "Who am I?" },
    { senderId: "Alice", content: "You" },
  ]);
  await expect.element(row("Boris")).toHaveTextContent("Hello");
  await expect.element(row("User")).toHaveTextContent("Who am I?");
  await expect.element(row("You")).not.toHaveTextContent("Alice");
});

test("senders and quoted people are shown by address until their profiles are loaded, which are requested once", async () => {
  const [ben, eva] = ["Ben", "Eva"].map((name) => `P${name}${"1".repeat(30)}`) as [string, string];
  const messages = showIn({ isGroup: true }, [{}]);
  const enqueue = vi.spyOn(useUserStore(), "enqueueProfiles").mockReturnValue();
  const replyTo = { id: "$old", senderId: eva, type: "text", content: "Tea?" } as const;
  messages.value = [{ ...messages.value[0]!, senderId: ben, replyTo }];
  await expect.element(row("PBen1111…1111")).toHaveTextContent("PEva1111…1111");
  const requested = enqueue.mock.calls.flat(2);
  expect(new Set(requested)).toEqual(new Set([ben, eva]));
  publishName(eva, "Eva");
  await expect.element(button("Reply: Eva, Tea?")).toBeVisible();
  expect(enqueue.mock.calls.flat(2)).toEqual(requested);
});

test("a changed message renders only its own bubble again", async () => {
  const messages = show({ senderId: "Alice" }, {}, {});
  const measures: string[] = [];
  new PerformanceObserver((list) => measures.push(...list.getEntries().map(({ name }) => name))).observe({
    entryTypes: ["measure"],
  });
  app.config.performance = true;
  const [first, ...others] = messages.value;
  messages.value = [{ ...first, status: "read" }, ...others];
  await expect.element(page.getByRole("img", { name: "Read" })).toBeVisible();
  await expect.poll(() => measures.filter((name) => name === "<MessageBubble> patch")).toHaveLength(1);
});

test("a system line shows names", async () => {
  const systemMeta = { template: "system.removed", senderAddr: "Boris", targetAddr: "f".repeat(40) };
  const message = { systemMeta, type: "system", content: "" } as DisplayMessage;
  app = createApp(SystemLine, { message });
  app.use(createPinia());
  publishName("Boris");
  app.mount(document.querySelector("main")!);
  await expect.element(page.getByText("Boris removed User")).toBeVisible();
});
