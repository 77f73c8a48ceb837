import { createClient, KnownMembership, MatrixEvent, Room } from "matrix-js-sdk";
import { createPinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { createApp, h, nextTick, ref, type App } from "vue";
import { useAuthStore } from "#entities/auth/index";
import { useUserStore } from "#entities/platform/profiles/index";
import { AccountDrafts, keepOnlyDraftsOf, useDraftsOf } from "#entities/chat/drafts/index";
import { deleteChatDb, initChatDb } from "#entities/chat/kit/index";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { leaveChat, useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage, DisplayRoom } from "#entities/chat/types";
import { settings } from "#shared/config/settings";
import { handleBackButton } from "#shared/lib/interaction/backButton";
import { hexEncodeName } from "#entities/platform/hexName";
import MessageComposer from "./MessageComposer.vue";

const ME = "PMe";
const ANNA = `PAnna7${"a".repeat(28)}`;
const BORIS = `PBoris${"b".repeat(28)}`;
const GROUP = "!group:localhost";
const OTHER = "!other:localhost";

const roomOf = (id: string): DisplayRoom => ({
  id,
  name: "Lake house",
  isGroup: true,
  members: [ME, ANNA, BORIS].map(hexEncodeName),
  membership: "join",
  unreadCount: 0,
  updatedAt: 1,
});
const messageOf = (given: Partial<DisplayMessage>): DisplayMessage => ({
  id: "$1",
  roomId: GROUP,
  senderId: ANNA,
  content: "Who takes the boats?",
  timestamp: 1,
  status: "sent",
  type: "text",
  ...given,
});

let app: App;
let chat: ReturnType<typeof useChatStore>;
const roomId = ref(GROUP);

/** The composer of an account whose server can't be reached. */
function signIn(address: string): void {
  useDraftsOf(address);
  chat.setChatDbKit(initChatDb(address, async () => undefined));
  chat.bindAccountKeys(address);
}

beforeEach(async () => {
  await page.viewport(1000, 600);
  document.body.replaceChildren(document.createElement("main"));
  roomId.value = GROUP;
  app = createApp(() => roomId.value && h(MessageComposer, { roomId: roomId.value }));
  app.use(createPinia());
  app.runWithContext(useAuthStore);
  chat = app.runWithContext(useChatStore);
  const { setUser } = app.runWithContext(useUserStore);
  for (const [address, name] of [
    [ANNA, "Anna"],
    [BORIS, "Boris K."],
  ])
    setUser(address, { address, name, image: "", about: "", site: "", language: "" });
  keepOnlyDraftsOf([]);
  signIn(ME);
  for (const id of [GROUP, OTHER]) chat.addRoom(roomOf(id));
  chat.setActiveRoom(GROUP);
  app.mount("main");
});
afterEach(async () => {
  app.unmount();
  leaveChat();
  await deleteChatDb();
  localStorage.clear();
  vi.restoreAllMocks();
});

const field = page.getByRole("textbox", { name: "Message" });
const button = (name: string) => page.getByRole("button", { name });
const press = (keys: string) => userEvent.keyboard(keys);
/** False when the browser asks before closing the page. */
const mayClosePage = () => dispatchEvent(new Event("beforeunload", { cancelable: true }));
const sent = async (room = GROUP) => (await chat.getDbKit().messages.getMessages(room, 100)).map((row) => row.content);

test("Enter sends the text and empties the field; Shift and Enter insert a line break", async () => {
  await press("one{Shift>}{Enter}{/Shift}two{Enter}three{Enter}");
  await expect.element(field).toHaveValue("");
  await expect.poll(sent).toEqual(["one\ntwo", "three"]);
});

test("the field grows with its text up to a maximum", async () => {
  const lines = async (count: number) => {
    await field.fill("A line\n".repeat(count));
    const { clientHeight, scrollHeight } = field.element();
    return { clientHeight, isWhole: clientHeight === scrollHeight };
  };
  const { clientHeight } = await lines(0);
  expect(await lines(3)).toEqual({ clientHeight: clientHeight + 3 * 22, isWhole: true });
  expect((await lines(50)).isWhole).toBe(false);
  expect(await lines(0)).toEqual({ clientHeight, isWhole: true });
});

test("the writing direction follows the text", async () => {
  const direction = () => getComputedStyle(field.element()).direction;
  await field.fill("مرحبا (Anna)!");
  expect(direction()).toBe("rtl");
  await field.fill("Hello (مرحبا)!");
  expect(direction()).toBe("ltr");
});

test("Enter that confirms a word of an input method does not send", async () => {
  await cdp().send("Input.imeSetComposition", { text: "ni hao", selectionStart: 6, selectionEnd: 6 });
  await expect.element(button("Send")).toBeVisible(); // before the word is confirmed
  const enter = { key: "Enter", bubbles: true, cancelable: true };
  field.element().dispatchEvent(new KeyboardEvent("keydown", { ...enter, isComposing: true }));
  await cdp().send("Input.insertText", { text: "你好" });
  field.element().dispatchEvent(new KeyboardEvent("keydown", { ...enter, keyCode: 229 })); // Safari, after the composition
  await expect.element(field).toHaveValue("你好");
  await press("{Enter}");
  await expect.poll(sent).toEqual(["你好"]);
});

test("the link preview request never contains words that an input method composes after the link", async () => {
  const getPreview = vi.spyOn(chat.service, "getUrlPreview").mockResolvedValue(null);
  const requestedUrls = () => getPreview.mock.calls.map(([url]) => url);
  const pause = () => new Promise((resolve) => setTimeout(resolve, 700));
  const link = "https://example.org/page";
  await field.fill(link);
  await expect.poll(requestedUrls).toEqual([link]);
  await cdp().send("Input.imeSetComposition", { text: "mima", selectionStart: 4, selectionEnd: 4 });
  await expect.element(field).toHaveValue(`${link}mima`);
  await pause();
  await cdp().send("Input.insertText", { text: "密码" });
  await expect.element(field).toHaveValue(`${link}密码`);
  await pause();
  expect(requestedUrls()).toEqual([link]);
  await cdp().send("Input.imeSetComposition", { text: "hao", selectionStart: 3, selectionEnd: 3 });
  await button("Send").click(); // in the middle of a word
  await field.fill("https://example.org/two。密码");
  await expect.poll(requestedUrls).toEqual([link, "https://example.org/two"]);
});

test("a link that is typed on a phone is looked up only when it is complete", async () => {
  const ask = vi.spyOn(chat.service, "getUrlPreview").mockResolvedValue(null);
  const compose = (text: string) =>
    cdp().send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
  await field.fill("https://example.");
  for (let n = 1; n <= 8; n++) {
    await compose("original".slice(0, n));
    if (n === 1) ask.mockClear(); // on a busy machine, the beginning may be looked up before this first letter
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  await cdp().send("Input.insertText", { text: "original" });
  await expect.poll(() => ask.mock.calls.map(([url]) => url)).toEqual(["https://example.original"]);
});

test("a reply quotes its message; an edit changes its message and restores the draft", async () => {
  chat.startReply(messageOf({}));
  await expect.element(page.getByText("Who takes the boats?", { exact: true })).toBeVisible();
  await press("I do{Enter}half a thought");
  await expect.poll(sent).toEqual(["I do"]);
  await expect.element(page.getByText("Who takes the boats?", { exact: true })).not.toBeInTheDocument();
  const [own] = await chat.getDbKit().messages.getMessages(GROUP, 1);
  expect(own.replyTo).toMatchObject({ id: "$1", senderId: ANNA });

  const message = messageOf({ id: own.clientId, content: own.content, senderId: ME });
  chat.startEdit(message);
  await expect.element(field).toHaveValue("I do");
  await press(" not{Enter}");
  await expect.poll(sent).toEqual(["I do not"]);
  await expect.element(field).toHaveValue("half a thought");

  chat.startEdit(message);
  await expect.element(field).toHaveValue("I do");
  await press(" so");
  handleBackButton(); // opens the question
  await button("Discard").click();
  await expect.element(field).toHaveValue("half a thought");

  chat.startEdit(message);
  await button("Cancel").click();
  await expect.element(field).toHaveValue("half a thought");
});

test("an edit interrupts a reply, and both interrupt a forward; a new reply ends an edit", async () => {
  const bar = (text: string) => expect.element(page.getByText(text, { exact: true }).last()).toBeVisible();
  chat.setForwarding(GROUP, { messages: [messageOf({ content: "forwarded" })], withSender: true });
  await bar("forwarded");
  chat.startReply(messageOf({ content: "answered" }));
  await bar("answered");
  chat.startEdit(messageOf({ content: "edited" }));
  await expect.element(field).toHaveValue("edited");
  handleBackButton();
  await bar("answered");
  chat.startEdit(messageOf({ content: "edited" }));
  await expect.element(field).toHaveValue("edited");
  chat.startReply(messageOf({ content: "answered next" }));
  await expect.element(field).toHaveValue("");
  await bar("answered next");
  handleBackButton();
  await bar("forwarded");
});

test("an unfinished edit is kept for its room and account, and becomes a draft when its message is deleted", async () => {
  await press("I do{Enter}half a thought");
  await expect.poll(sent).toEqual(["I do"]);
  const { messages } = chat.getDbKit();
  const [{ clientId, content }] = await messages.getMessages(GROUP, 1);
  chat.startEdit(messageOf({ id: clientId, content, senderId: ME }));
  await expect.element(field).toHaveValue("I do");
  expect(mayClosePage()).toBe(true);
  await press(" not, @b{Enter}");
  expect(mayClosePage()).toBe(false);

  useDraftsOf(ANNA);
  await expect.element(field).toHaveValue("");
  expect(mayClosePage()).toBe(false);
  useDraftsOf(ME);
  await expect.element(field).toHaveValue("I do not, @Boris_K ");
  roomId.value = OTHER;
  await expect.element(field).toHaveValue("");
  expect(mayClosePage()).toBe(false);
  await expect.element(page.getByText("Editing")).not.toBeInTheDocument();
  for (const shown of [GROUP, "", GROUP]) {
    roomId.value = shown; // on phones, the list of chats replaces the composer
    await nextTick();
  }
  await expect.element(field).toHaveValue("I do not, @Boris_K ");
  await press("{Enter}");
  await expect.poll(sent).toEqual([`I do not, @${hexEncodeName(BORIS)}:Boris_K`]);

  chat.startEdit(messageOf({ id: clientId, content, senderId: ME }));
  await expect.element(field).toHaveValue("I do");
  await press(" so");
  await messages.softDelete(clientId);
  await expect.element(page.getByText("Editing")).not.toBeInTheDocument();
  await expect.element(field).toHaveValue("I do so\nhalf a thought");
  await expect.poll(() => new AccountDrafts(ME).get(GROUP)).toBe("I do so\nhalf a thought");
});

test("a comment is sent as the user's own message before the forwarded ones, also in their original chat", async () => {
  await chat.setContactAlias(ANNA, "Anna, boats");
  chat.setForwarding(GROUP, { messages: [messageOf({})], withSender: true });
  await expect.element(button("Anna")).toHaveTextContent("Who takes the boats?");
  expect(handleBackButton()).toBe(false); // leaves the chat, and the forward stays there
  await press("Still open:{Enter}");
  await expect.poll(sent).toEqual(["Still open:", "Who takes the boats?"]);
  const [comment, forwarded] = await chat.getDbKit().messages.getMessages(GROUP, 2);
  const senderName = expect.not.stringContaining("boats"); // the user's private name for a contact is not sent
  expect([comment.forwardedFrom, forwarded.forwardedFrom]).toEqual([undefined, { senderId: ANNA, senderName }]);
  await chat.setContactAlias(ANNA, "");
  await expect.element(button("Anna")).not.toBeInTheDocument();

  chat.setForwarding(GROUP, { messages: [messageOf({}), messageOf({ id: "$2" })], withSender: true });
  await button("Cancel").click();
  await button("Forward settings").click();
  await page.getByRole("menuitemradio", { name: "Hide sender name" }).click();
  await button("Send").click();
  await expect.poll(sent).toHaveLength(4);
  const { db, messages } = chat.getDbKit();
  expect((await messages.getMessages(GROUP, 1))[0].forwardedFrom).toBeUndefined();
  const batches = (await db.pendingOps.toArray()).map(({ payload }) => "batchId" in payload && payload.batchId);
  expect(batches.slice(-2)).toEqual([expect.any(String), batches.at(-1)]); // in one batch, texts wait for files before them
});

/** Requests to all other addresses fail. */
const mockResponses = (answers: Record<string, Response | Promise<Response>>) =>
  vi.spyOn(window, "fetch").mockImplementation(async (url) => answers[`${url}`.split("?")[0]] ?? Response.error());

test("a forwarded file shows as being sent until it is downloaded, and the next text is sent at once", async () => {
  const file = Promise.withResolvers<Response>();
  mockResponses({ "blob:plan": file.promise });
  const fileInfo = { name: "plan.pdf", type: "application/pdf", size: 4, url: "blob:plan" };
  const message = messageOf({ id: "own", _key: "own", type: "file", content: "plan.pdf", fileInfo });
  chat.setForwarding(GROUP, { messages: [message], withSender: true });
  await button("Send").click();
  await expect.element(page.getByText("Sending...")).toBeVisible();
  expect(mayClosePage()).toBe(false);
  await press("And this{Enter}");
  await expect.poll(sent).toEqual(["And this"]);

  file.resolve(new Response("plan"));
  await expect.poll(sent).toEqual(["And this", "plan.pdf"]);
  await expect.element(page.getByText("Sending...")).not.toBeInTheDocument();
  expect(mayClosePage()).toBe(true);
});

test("a comment becomes the caption of a single forwarded picture that has none", async () => {
  const point = Uint8Array.from(atob("R0lGODlhAQABAAAAACH5BAEAAAAALAAAAAABAAEAAAICRAEAOw=="), (c) => c.charCodeAt(0));
  vi.spyOn(window, "fetch").mockImplementation(async () => new Response(point));
  const fileInfo = { name: "boat.gif", type: "image/gif", size: point.length, url: "blob:boat" };
  const picture = { id: "own", _key: "own", type: "image", content: "boat.gif" } as const;
  chat.setForwarding(GROUP, { messages: [messageOf({ ...picture, fileInfo })], withSender: true });
  await press("The white one{Enter}");
  await expect.poll(sent).toEqual(["The white one"]);
  expect((await chat.getDbKit().messages.getMessages(GROUP, 1))[0].fileInfo?.caption).toBe("The white one");

  const captioned = { ...fileInfo, caption: "Ours" };
  chat.setForwarding(GROUP, { messages: [messageOf({ ...picture, fileInfo: captioned })], withSender: true });
  await press("And Anna's{Enter}");
  await expect.poll(sent).toEqual(["The white one", "And Anna's", "Ours"]);
});

test("a GIF shows as being sent until it is downloaded", async () => {
  Object.assign(settings, { gifService: "gifs.test", gifServiceKey: "key" });
  const data = [{ id: 1, title: "Cat", file: { md: { gif: { url: "https://gifs.test/cat.gif" } } } }];
  const picture = Promise.withResolvers<Response>();
  mockResponses({
    "https://gifs.test/api/v1/key/gifs/trending": Response.json({ data: { data } }),
    "https://gifs.test/cat.gif": picture.promise,
  });
  await button("Emoji").click();
  await page.getByRole("tab", { name: "GIF" }).click();
  await button("Cat").click();
  await expect.element(page.getByText("Sending...")).toBeVisible();
  picture.resolve(new Response("GIF89a"));
  await expect.poll(sent).toEqual(["Cat"]);
  await expect.element(page.getByText("Sending...")).not.toBeInTheDocument();
});

test("a mention is sent with the member's id, and inserting it can be undone", async () => {
  await press("See you @7{Enter}"); // a digit in Anna's address
  await expect.poll(sent).toEqual(["See you @7"]);
  await press("Ask @");
  await expect.element(page.getByRole("option")).toHaveLength(2); // without the user
  await press("B");
  await expect.element(page.getByRole("option", { name: "Boris" })).toHaveAttribute("aria-selected", "true");
  await press("{Enter}");
  await expect.element(field).toHaveValue("Ask @Boris_K ");
  await press("{Control>}z{/Control}");
  await expect.element(field).toHaveValue("Ask @B");
  await press("{End}o{Tab}about the boats{Enter}");
  await expect.poll(sent).toContain(`Ask @${hexEncodeName(BORIS)}:Boris_K about the boats`);
});

test("a draft stays with its room and account", async () => {
  await press("for the group");
  await button("Emoji").click();
  roomId.value = OTHER;
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument(); // its GIFs would be sent to the other room
  await expect.element(field).toHaveValue("");
  await field.click();
  await press("for others");
  roomId.value = GROUP;
  await expect.element(field).toHaveValue("for the group");
  useDraftsOf(ANNA);
  await expect.element(field).toHaveValue("");
  await press("Anna's");
  useDraftsOf(ME);
  await expect.element(field).toHaveValue("for the group");
});

test("a draft from another tab is shown unless the user has typed here since", async () => {
  const typeElsewhere = (newValue: string) => {
    const key = `merelin-chat:draft:${ME}:${GROUP}`;
    dispatchEvent(new StorageEvent("storage", { key, newValue }));
  };
  typeElsewhere("a long letter");
  await expect.element(field).toHaveValue("a long letter");
  field.element().addEventListener("input", () => typeElsewhere("a"), { once: true }); // before this tab saves its text
  await press("!");
  await expect.element(field).toHaveValue("a long letter!");
});

test("a text that can't be stored returns to the draft, before what was typed since", async () => {
  const storing = Promise.withResolvers<never>();
  vi.spyOn(chat.getDbKit(), "send").mockReturnValueOnce(storing.promise);
  vi.spyOn(console, "error").mockImplementation(() => {});
  await press("sent{Enter}typed since");
  dispatchEvent(new Event("pagehide"));
  expect(new AccountDrafts(ME).get(GROUP)).toBe("typed since");
  await expect.element(field).toHaveValue("typed since");
  storing.reject(new Error("storage full"));
  await expect.element(field).toHaveValue("sent\ntyped since");
  await press("{Enter}");
  await expect.poll(sent).toEqual(["sent\ntyped since"]);
  await expect.poll(() => new AccountDrafts(ME).get(GROUP)).toBe("");
});

test("a text that is too long for one message stays in the field with an error", async () => {
  const long = "long ".repeat(10_000);
  await field.fill(long);
  await button("Send").click();
  await expect.element(page.getByRole("alert")).toHaveTextContent("Message too long");
  await expect.element(field).toHaveValue(long);
  await field.fill("short");
  await expect.element(page.getByRole("alert")).not.toBeInTheDocument();
  await press("{Enter}");
  await expect.poll(sent).toEqual(["short"]);
});

test("a link has a preview until the user dismisses it", async () => {
  const getPreview = vi.spyOn(getMatrixClientService(), "getUrlPreview");
  getPreview.mockImplementation(async (url) => ({ siteName: "Boats", description: `Hire at ${url}` }));
  await press("See https://boats.example/north");
  await expect.element(page.getByText("Hire at https://boats.example/north")).toBeVisible();
  await button("Cancel").click();
  await press(" please");
  await expect.element(page.getByText("Boats")).not.toBeInTheDocument();
  await press("{Enter}https://boats.example/south{Enter}");
  await expect.poll(sent).toHaveLength(2);
  const operations = await chat.getDbKit().db.pendingOps.toArray();
  expect(operations.map(({ payload }) => payload)).toMatchObject([{ noPreview: true }, { noPreview: false }]);
});

test("a notice replaces the composer while the user is muted, and the text is kept", async () => {
  await press("but I");
  const userId = "@me:localhost";
  const client = createClient({ baseUrl: "http://localhost", userId });
  const room = new Room(GROUP, client, userId);
  Object.assign(client.store, { close() {} }).storeRoom(room);
  room.updateMyMembership(KnownMembership.Join);
  Object.assign(getMatrixClientService(), { client });
  const eventOf = (type: string, content: object, state_key = "") =>
    new MatrixEvent({ type, content, state_key, room_id: GROUP, sender: userId, origin_server_ts: 1 });
  const setLevel = (level: number) => {
    room.currentState.setStateEvents([
      eventOf("m.room.create", {}),
      eventOf("m.room.member", { membership: "join" }, userId),
      eventOf("m.room.power_levels", { users: { [userId]: level } }),
    ]);
    chat.markRoomRulesChanged(GROUP); // as the client does for rooms that it syncs
  };
  setLevel(-1);
  await expect.element(page.getByText("You are muted in this group")).toBeVisible();
  await expect.element(field).not.toBeInTheDocument();
  setLevel(0);
  await expect.element(field).toHaveValue("but I");
});

test("Enter moves through the fields of a poll, adds answers, and sends it from an empty one", async () => {
  await button("Attach").click();
  await page.getByRole("menuitem", { name: "Poll" }).click();
  await expect.element(page.getByRole("textbox", { name: "Ask a question..." })).toHaveFocus();
  await press("Where to?{Enter}{Enter}Home{Enter}Away{Enter}{Enter}");
  await expect.poll(sent).toEqual(["Where to?"]);
  const [{ pollInfo }] = await chat.getDbKit().messages.getMessages(GROUP, 1);
  expect(pollInfo?.options.map(({ text }) => text)).toEqual(["Home", "Away"]);
});

test("a poll needs a question and two answers, and stays with its room until it is stored", async () => {
  await button("Attach").click();
  await page.getByRole("menuitem", { name: "Poll" }).click();
  const create = button("Create Poll");
  const fill = (label: string, text: string) => page.getByRole("textbox", { name: label }).fill(text);
  await button("Add option").click();
  await fill("Option 1", " By boat ");
  await fill("Option 3", "On foot");
  await fill("Ask a question...", "  ");
  await expect.element(create).toBeDisabled();
  await fill("Ask a question...", "How do we get there?");
  await userEvent.click(page.getByRole("dialog").element().parentElement!, { position: { x: 5, y: 5 } });

  for (const shown of [OTHER, ""]) {
    roomId.value = shown; // as after a click on a notification
    await expect.element(create).not.toBeInTheDocument();
  }
  roomId.value = GROUP;
  vi.spyOn(chat.getDbKit(), "send").mockRejectedValueOnce(new Error("storage full"));
  await create.click();
  await expect.element(page.getByRole("dialog").getByRole("alert")).toBeVisible();
  await create.click();
  await expect.poll(sent).toEqual(["How do we get there?"]);
  const [{ pollInfo }] = await chat.getDbKit().messages.getMessages(GROUP, 1);
  expect(pollInfo?.options.map(({ text }) => text)).toEqual(["By boat", "On foot"]);
  await expect.element(create).not.toBeInTheDocument();
  await userEvent.keyboard("Well?"); // the focus is not on "Attach", which opened the poll
  await expect.element(page.getByRole("textbox", { name: "Message" })).toHaveValue("Well?");
});
