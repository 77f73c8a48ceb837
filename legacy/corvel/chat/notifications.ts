/** Shows notifications of the chat in the desktop shell while its window is in the background. */
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import { Markup, markup } from "../../toolkit/markup";
import { showOnDesktop } from "../notifications/desktop";
import type { Platform } from "../platform";
import type { ChatEvent } from "./core";

const CAPTIONS = new Map([
  ["encrypted", "e13345"],
  ["message", "e133452"],
  ["invite", "e133451"],
]);
const FILES = new Map([
  ["m.image", "image"],
  ["m.file", "file"],
]);

/**
 * Both entry points build their HTML with #markup: tpl returns it as a string to its caller, event
 * sends it to the desktop.
 */
export class ChatNotifications {
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  tpl = (event: ChatEvent): string | undefined => this.#markup(event)?.toString();

  #markup({ ctype = "", icon, title, event }: ChatEvent): Markup | undefined {
    const { app, ws } = this.#platform;
    // An event without ctype looks up "", which has no caption, so it yields no notification.
    const caption = CAPTIONS.get(ctype);
    const { type, content, decrypted } = event?.event ?? {};
    if (!ws?.tempates || !caption || type !== "m.room.message") return undefined;
    const { e } = app.localization;
    const author = { address: "", name: title, image: icon };
    // The template returns finished HTML, so it goes into the result wrapped in Markup, while the
    // message text is inserted as a plain string.
    const header = ws.tempates.user(author, "", true, e(caption), "", new Date());
    const file = FILES.get(content?.msgtype ?? "");
    // An attachment shows the translated word for its kind, such as e("image") for "m.image",
    // instead of its body. Other messages prefer the decrypted body.
    const text = file ? e(file) : (decrypted?.body ?? content?.message);
    return markup`<div class="fastMessage"><div class="fmCnt">${new Markup(header)}<div class="tips">${text}</div></div><div class="close"><i class="fa fa-times"></i></div></div>`;
  }

  event = async (event: ChatEvent): Promise<void> => {
    // Nothing is built while the window has focus.
    if (!desktopIpc || this.#platform.focus) return;
    const notification = this.#markup(event);
    if (!notification) return;
    await showOnDesktop(String(notification), { roomid: event.roomId });
  };
}
