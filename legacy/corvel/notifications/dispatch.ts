/** What becomes of a notice: it is told to whom it concerns, heard, shown and listed. */
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import { showOnDesktop } from "./desktop";
import { playSound } from "../environment/sounds";
import type { Platform } from "../platform";
import type { Notice } from "../sdk/social/notifications";
import { createKinds, type Kind } from "./kinds/index";
import { createTemplates } from "./templates";
import { Toasts, type Toast } from "./toasts";

const REMEMBERED = 10_000;
const page = globalThis as { cordova?: unknown; _Node?: unknown };

/** A transaction may come several times: from the socket, as a push, and among what was missed. */
class Remembered {
  readonly #ids = new Set<string>();
  /** True for one that is new. */
  add(id: string): boolean {
    if (this.#ids.has(id)) return false;
    this.#ids.add(id);
    // a set keeps its entries in the order of insertion
    if (this.#ids.size > REMEMBERED) this.#ids.delete(this.#ids.values().next().value!);
    return true;
  }
}

export class Dispatcher extends Toasts {
  readonly tempates: ReturnType<typeof createTemplates>;
  /** By kind. Other modules add listeners to their `clbks`. */
  readonly messages: ReturnType<typeof createKinds>;
  /** Transactions that a toast has told of. */
  readonly showedIds = new Remembered();
  readonly #dispatched = new Remembered();
  readonly #queued = new Remembered();
  /** The account that the notices concern has gone. */
  protected isEnded = false;

  constructor(platform: Platform) {
    super(platform);
    this.tempates = createTemplates(platform);
    this.messages = createKinds(platform, this.tempates);
  }

  fastMessageByJson = (
    message: Parameters<typeof this.tempates.simple>[0],
    ...others: [destroyclbk?: () => void, options?: { click?(): void }]
  ): Toast => this.fastMessage(this.tempates.simple(message), ...others);

  /** Calls back when the notice is done with, but not for one that is dropped. */
  messageHandler = (data?: Notice | null, done?: () => void): void => {
    const notice = data ?? {};
    if (!notice.msg && !notice.mesType && notice.vin && notice.vout) notice.msg = "transaction";
    const { msg, mesType, txid } = notice;
    if (this.isEnded || (!msg && !mesType) || !this.#isOwn(notice)) return;
    if (msg === "transaction") {
      this.#tellQueue(notice);
      if (mesType) notice.type = mesType;
    }
    const kind: Kind = this.#kindOf(mesType) ?? this.#kindOf(msg) ?? {};
    notice.electronSettings = { ...notice.electronSettings, ...kind.electronSettings };
    if (txid) {
      const isDonation = msg === "transaction" && notice.donation;
      if (isDonation || !this.#dispatched.add(txid) || this.platform.sdk.notifications.find(txid)) return;
    }
    const account = this.#me();
    const complete = (loaded?: unknown) => account === this.#me() && this.#complete(notice, kind, loaded, done);
    if (kind.loadMore) kind.loadMore(notice, complete);
    else complete();
  };

  #me = () => this.platform.app.user.address.value;

  /** What an account was to hear that was here before may come late. The proxy's word on an address is for who waits for it. */
  #isOwn({ addr, msg }: Notice): boolean {
    const { addresses } = this.platform.sdk.addresses.storage;
    return !addr || msg === "registered" || addr === this.#me() || addresses.includes(addr);
  }

  #kindOf = (name?: string): Kind | undefined =>
    name && Object.hasOwn(this.messages, name) ? this.messages[name] : undefined;

  /** The queue takes coins in with their block; a second time would bring back what was spent meanwhile. */
  #tellQueue({ txid, height }: Notice): void {
    if (!txid || !height || !this.#queued.add(txid)) return;
    this.platform.app.Actions.ws
      .transaction({ txid, height })
      .catch((error: unknown) => console.warn("[corvel] transaction not looked up:", error));
  }

  #complete(notice: Notice, kind: Kind, loaded: unknown, done?: () => void): void {
    if (this.isEnded) return;
    notice.loadedData = true;
    for (const listener of Object.values(kind.clbks ?? {})) listener?.(notice, loaded);
    if (!page._Node && !this.platform.app.television) {
      this.#play(notice, kind, loaded);
      if (!this.#show(notice, kind, loaded)) return;
      const title = !this.platform.focus && kind.header?.(notice);
      if (title) this.platform.titleManager?.add(title);
    }
    done?.();
  }

  #play(notice: Notice, { audio }: Kind, loaded: unknown): void {
    const { focus, sdk } = this.platform;
    if (!audio || page.cordova || !sdk.usersettings.meta.sound.value) return;
    const name = focus ? audio.focus : audio.unfocus;
    if (name && (!audio.if || audio.if(notice, loaded))) playSound(name);
  }

  /** False for one that was shown before. */
  #show(notice: Notice, kind: Kind, loaded: unknown): boolean {
    const isRefused = kind.refs?.all || (notice.RefID && kind.refs?.[notice.RefID]);
    const html = !isRefused && kind.fastMessage?.(notice, loaded);
    if (!html) return true;
    if (notice.txid && !this.showedIds.add(notice.txid)) return false;
    const toast: Toast = this.fastMessage(html);
    const close = () => this.closeToast(toast);
    kind.fastMessageEvents?.(notice, toast, close);
    kind.fastMessageEventsFst?.(notice, toast, close);
    notice.loaded = true;
    this.platform.sdk.notifications.addFromWs(notice);
    if (desktopIpc && !this.platform.focus) void showOnDesktop(html);
    return true;
  }
}
