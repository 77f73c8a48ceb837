/** How the platform object uses the page, the desktop shell and the phone. */
import { beforeEach, expect, test, vi } from "vitest";
import { dialog, menuDialog, sitemessage } from "../toolkit/index";
import type { ChatCore, ChatEvent } from "./chat/core";
import type { Host } from "./host";

vi.mock("../toolkit/index", async (original) => ({
  ...(await original<object>()),
  dialog: vi.fn(() => ({ destroy: closeDialog })),
  menuDialog: vi.fn(),
  sitemessage: vi.fn(),
}));

type Listener = (...values: any[]) => void;
const closeDialog = vi.hoisted(() => vi.fn());
const ipc = new Map<string, Listener>();
const send = vi.fn();
const intents: Listener[] = [];
const loadShared = vi.fn((_item: object, done: Listener) => done("AAAA"));
const openwith = { init() {}, exit: vi.fn(), addHandler: (add: Listener) => intents.push(add), load: loadShared };
let followLink: Listener;
Object.assign(globalThis, {
  desktopIpc: { send, on: (channel: string, listener: Listener) => ipc.set(channel, listener), off() {} },
  universalLinks: { subscribe: (_event: string, listener: Listener) => (followLink = listener) },
});
const { Platform } = await import("./platform");
const { FocusListener } = await import("./environment/focus");
const { TitleManager } = await import("./environment/title");

let host: Host;
let core: ChatCore;
const account = { updateUnspents: vi.fn(async () => {}) };

beforeEach(() => {
  vi.clearAllMocks();
  document.body.innerHTML = "";
  host = {
    options: { url: "site.example" },
    user: { address: { value: "PAlice" }, isState: (done: Listener) => done(true) },
    localization: { key: "en", e: (key: string) => key },
    nav: { api: { load: vi.fn() }, addParameters: vi.fn(), removeParameters: vi.fn() },
    Actions: { on() {}, getCurrentAccount: () => account },
    setref: vi.fn(),
    appready: true,
  } as unknown as Host;
  host.platform = new Platform(host);
  const tempates = { user: ({ name }: any) => `<div class="caption">${name}</div>` };
  host.platform.ws = { tempates, resumeToasts() {}, getMissed: async () => {} } as unknown as Host["platform"]["ws"];
  const names = `update hideOptimization hideInParent externalLink destroyExternalLink gotoRoute gopage connect joinRoom share`;
  core = Object.fromEntries(names.split(" ").map((name) => [name, vi.fn(async () => name)])) as unknown as ChatCore;
});

test("a link's conversation and room open in this order once the chat is ready", async () => {
  const { matrixchat } = host.platform;
  await expect(matrixchat.share.url("https://a.example")).rejects.toBe("matrixchat.core");
  Object.assign(matrixchat, { connectWith: "PBoris", joinRoom: "#birds" });
  matrixchat.link(core);
  expect(await matrixchat.connect()).toBe("connect"); // returns the running request
  expect(core.connect).toHaveBeenCalledExactlyOnceWith("PBoris");
  expect(await matrixchat.connect()).toBe("joinRoom");
  expect(matrixchat.connect()).toBeUndefined();
});

test.each([
  ["index?s=post1", { href: "post?s=post1" }],
  ["index?v=1&s=post1", { href: "index?v=1&s=post1" }],
  ["merelin://index?i=post1", { href: "post?i=post1" }],
  ["https://site.example/boris", { href: "boris" }],
  ["merelin://index?ext=abc", undefined],
])("a link %s in the chat opens the application", (link, opened) => {
  host.platform.matrixchat.link(core);
  expect(core.backtoapp!(link)).toBe(opened ? undefined : false);
  if (opened) expect(host.nav.api.load).toHaveBeenCalledWith(expect.objectContaining(opened));
  else expect(host.nav.addParameters).toHaveBeenCalledExactlyOnceWith({ ext: "abc" }, true);
});

test("the desktop shell shows chat notifications as plain text while the page has no focus", async () => {
  const { matrixchat } = host.platform;
  const notification = (type: string, content: object, body?: string): ChatEvent => {
    const event = { type, content, decrypted: { body } };
    return { ctype: "message", title: "Boris", roomId: "!room", event: { event } };
  };
  const message = notification("m.room.message", { msgtype: "m.text" }, "<img src=x onerror=alert(1)>");
  expect(matrixchat.notify.tpl(message)).toContain("&lt;img");
  expect(matrixchat.notify.tpl(notification("m.room.message", { msgtype: "m.image" }))).toContain("image");
  send.mockClear(); // ignores the request for saved posts
  await matrixchat.notify.event(message);
  expect(send).not.toHaveBeenCalled();
  host.platform.focus = false;
  await matrixchat.notify.event(notification("m.room.topic", {}));
  await matrixchat.notify.event(message);
  const expected = { title: "Boris", body: "<img src=x onerror=alert(1)>", image: "", roomid: "!room" };
  expect(send).toHaveBeenCalledExactlyOnceWith("electron-notification-small", expected);
});

test("data is refreshed after an absence of more than two minutes", () => {
  const { platform } = host;
  const listener = new FocusListener(platform);
  listener.init();
  platform.sdk.node.transactions.storage = { kept: {} as never };
  vi.useFakeTimers({ toFake: ["Date"] });
  for (const [seconds, left] of [
    [120, 1],
    [121, 0],
  ]) {
    for (const event of ["win-minimize", "pause-message"]) ipc.get(event)!();
    expect(platform.focus).toBe(false);
    vi.setSystemTime(Date.now() + seconds * 1000);
    for (const event of ["win-restore", "resume-message"]) ipc.get(event)!();
    expect(platform.focus).toBe(true);
    expect(Object.keys(platform.sdk.node.transactions.storage)).toHaveLength(left);
  }
  vi.useRealTimers();
  expect(account.updateUnspents).toHaveBeenCalledOnce();
  listener.destroy();
});

test.each([
  ["merelin://boris?ref=PCarol", "boris?ref=PCarol", null],
  ["halvora://welcome?connect=PBoris", undefined, "PBoris"],
  ["merelin://", undefined, null],
])("the external link %s opens the application", async (url, href, connectWith) => {
  followLink({ url });
  await vi.waitFor(() => expect(host.platform.matrixchat.connectWith).toBe(connectWith));
  await new Promise((done) => setTimeout(done));
  const { load } = host.nav.api;
  if (href) expect(load).toHaveBeenCalledExactlyOnceWith({ open: true, href, history: true });
  else expect(load).not.toHaveBeenCalled();
  if (url.includes("ref=")) expect(host.setref).toHaveBeenCalledExactlyOnceWith("PCarol");
});

test("the title blinks and is then restored", () => {
  document.title = "Page";
  vi.useFakeTimers();
  const title = new TitleManager(host);
  title.add("<b>Boris</b> writes");
  title.add("Carol &amp; Boris write");
  const titles: string[] = [];
  for (let change = 0; change < 3; change++) {
    vi.advanceTimersByTime(700);
    titles.push(document.title);
  }
  title.clear();
  vi.useRealTimers();
  expect([...titles, document.title]).toEqual(["Carol & Boris write", "Page", "Carol & Boris write", "Page"]);
});

test("content shared from other applications is sent to the chat or to a new post", async () => {
  vi.stubGlobal("cordova", { openwith });
  const { matrixchat } = new Platform(host);
  vi.unstubAllGlobals();
  matrixchat.link(core);
  const receive = intents.at(-1)!;
  const items = [{ text: "Look", type: "text/plain" }, { type: "application/pdf" }, { type: "public.image" }, null];
  receive({ action: "SEND", items });
  await vi.waitFor(() => expect(menuDialog).toHaveBeenCalledOnce());
  const [{ items: choices }] = vi.mocked(menuDialog).mock.calls[0] as [{ items: { action: Listener }[] }];
  choices[0].action(() => {});
  const data = { files: ["data:application/pdf;base64,AAAA"], images: ["data:image/jpeg;base64,AAAA"] };
  await vi.waitFor(() => expect(core.share).toHaveBeenCalledExactlyOnceWith({ messages: ["Look"], ...data }));

  receive({ action: "SEND", items: [{ type: "video/mp4" }] });
  await vi.waitFor(() => expect(sitemessage).toHaveBeenCalledExactlyOnceWith("e13293 /ul101"));
});

test("an update of the shell is offered once, and again after a day", () => {
  vi.useFakeTimers();
  const offer = (message: object) => ipc.get("updater-message")!({}, { type: "info", ...message });
  offer({ msg: "update-available" }); // the shell downloads it itself
  expect(dialog).not.toHaveBeenCalled();
  offer({ msg: "update-downloaded" });
  offer({ msg: "update-downloaded" });
  const [[{ fail }]] = vi.mocked(dialog).mock.calls as [[{ fail: Listener }]];
  fail();
  expect(dialog).toHaveBeenCalledOnce();
  vi.advanceTimersByTime(24 * 3_600_000);
  const [, [{ success }]] = vi.mocked(dialog).mock.calls as unknown as [unknown, [{ success: Listener }]];
  success();
  vi.useRealTimers();
  expect(send).toHaveBeenCalledWith("quitAndInstall");
});

test("the question about the local proxy closes when another proxy is available", async () => {
  const proxy = { id: "localhost:1:2" } as Parameters<typeof host.platform.directdialog>[0];
  let isReachable = false;
  const current = vi.fn(async () => {});
  host.api = { ready: { useexternal: () => isReachable }, set: { current } } as unknown as Host["api"];
  const asked = host.platform.directdialog(proxy);
  isReachable = true;
  await asked;
  expect(closeDialog).toHaveBeenCalledOnce();

  isReachable = false;
  const answered = host.platform.directdialog(proxy);
  const [, [{ success }]] = vi.mocked(dialog).mock.calls as unknown as [unknown, [{ success: Listener }]];
  success();
  await answered;
  expect(current).toHaveBeenCalledExactlyOnceWith(proxy.id);
});
