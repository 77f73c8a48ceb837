/** Receives texts, pictures and files that the user shares from other applications of a phone. */
import { globalpreloader, menuDialog, sitemessage } from "../../toolkit/index";
import type { Platform } from "../platform";

interface SharedItem {
  type?: string;
  text?: string;
  /** The content. If it is missing, `load` fetches it. */
  base64?: string;
}

interface Intent {
  action: string;
  exit?: boolean;
  items: (SharedItem | null)[];
}

/** The phone shell's plugin that receives shared items. */
interface Receiver {
  init(): void;
  addHandler(handler: (intent: Intent) => void): void;
  load(item: SharedItem, loaded: (base64: string) => void, failed: (error: unknown) => void): void;
  exit(): void;
}

/** A list is missing if nothing of its kind was shared. */
export interface SharedContent {
  messages?: string[];
  images?: string[];
  files?: string[];
}

const KINDS = new Map<string, "images" | "files">([
  ["image/jpeg", "images"],
  ["image/jpg", "images"],
  ["image/png", "images"],
  ["image/webp", "images"],
  ["application/pdf", "files"],
  ["application/msword", "files"],
]);

const page = globalThis as { cordova?: { openwith?: Receiver } };

async function read(receiver: Receiver, items: Intent["items"]): Promise<SharedContent> {
  const content: SharedContent = {};
  for (const item of items) {
    if (!item) continue;
    const type = item.type === "public.image" ? "image/jpeg" : (item.type ?? "");
    const kind = KINDS.get(type);
    if (item.text) (content.messages ??= []).push(item.text);
    if (!kind) continue;
    const loading = new Promise<string>((done, fail) =>
      item.base64 ? done(item.base64) : receiver.load(item, done, fail),
    );
    const base64 = await loading.catch((error: unknown) => console.warn("[corvel] not received:", error));
    if (base64) (content[kind] ??= []).push(`data:${type};base64,${base64}`);
  }
  return content;
}

export function receiveSharedContent(platform: Platform): void {
  const receiver = page.cordova?.openwith;
  if (!receiver) return;
  const { app, matrixchat } = platform;
  const { e } = app.localization;
  const fail = (code: string) => sitemessage(`${e("e13293")} /${code}`);

  async function sendToChat(content: SharedContent): Promise<void> {
    try {
      await matrixchat.wait();
      await matrixchat.share.object(content);
    } catch (error) {
      console.warn("[corvel] not shared:", error);
      fail("ul102");
    }
  }
  function createPost({ messages = [], images = [] }: SharedContent): void {
    const nothing = () => {};
    app.nav.api.load({
      open: true,
      id: "share",
      inWnd: true,
      eid: "postin",
      essenseData: { description: messages[0], images, close: nothing, post: nothing, absolute: true },
      clbk: () => globalpreloader(false),
    });
  }
  function askWhereToSend(content: SharedContent): void {
    const item = (text: string, work: (content: SharedContent) => unknown, more?: object) => ({
      text: e(text),
      action: (close: () => void) => {
        void work(content);
        close();
      },
      ...more,
    });
    menuDialog({ items: [item("sendToChat", sendToChat, { class: "itemmain" }), item("createPost", createPost)] });
  }

  receiver.init();
  receiver.addHandler((intent) => {
    if (intent.action === "VIEW") return;
    void read(receiver, intent.items).then((content) => {
      if (intent.exit) receiver.exit();
      if (!Object.keys(content).length) return fail("ul101");
      platform.sdk.user.stateAction(() => askWhereToSend(content), {});
    });
  });
}
