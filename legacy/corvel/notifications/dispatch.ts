/** Processes incoming notifications: passes each to its listeners, plays a sound, shows a toast and adds it to the list. */
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import { showOnDesktop } from "./desktop";
import { playSound } from "../environment/sounds";
import type { Platform } from "../platform";
import type { AppNotification } from "../sdk/social/notifications";
import { createKinds, type Kind } from "./kinds/index";
import { createTemplates } from "./templates";
import { Toasts, type Toast } from "./toasts";

const MAX_REMEMBERED_IDS = 10_000;
const page = globalThis as { cordova?: unknown; _Node?: unknown };

/** The same transaction may arrive from the socket, as a push message, and among the missed notifications. */
class RecentIds {
  readonly #ids = new Set<string>();
  /** Returns false if the id was added before. */
  add(id: string): boolean {
    if (this.#ids.has(id)) return false;
    this.#ids.add(id);
    // a set keeps the order of insertion, so the first id is the oldest
    if (this.#ids.size > MAX_REMEMBERED_IDS) this.#ids.delete(this.#ids.values().next().value!);
    return true;
  }
}

export class Dispatcher extends Toasts {
  readonly tempates: ReturnType<typeof createTemplates>;
  /** The kinds of notifications by name. Other modules add listeners to their `clbks`. */
  readonly messages: ReturnType<typeof createKinds>;
  /** Transactions for which a toast was shown. */
  readonly showedIds = new RecentIds();
  readonly #dispatched = new RecentIds();
  readonly #queued = new RecentIds();
  /** Whether the account has signed out. */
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

  /** Calls back once the notification is processed, but not if it is dropped. */
  messageHandler = (data?: AppNotification | null, done?: () => void): void => {
    const notification = data ?? {};
    if (!notification.msg && !notification.mesType && notification.vin && notification.vout)
      notification.msg = "transaction";
    const { msg, mesType, txid } = notification;
    if (this.isEnded || (!msg && !mesType) || !this.#isOwn(notification)) return;
    if (msg === "transaction") {
      this.#reportToQueue(notification);
      if (mesType) notification.type = mesType;
    }
    const kind: Kind = this.#kindOf(mesType) ?? this.#kindOf(msg) ?? {};
    notification.electronSettings = { ...notification.electronSettings, ...kind.electronSettings };
    if (txid) {
      const isDonation = msg === "transaction" && notification.donation; // shown by the notification about its comment
      if (isDonation || !this.#dispatched.add(txid) || this.platform.sdk.notifications.find(txid)) return;
    }
    const account = this.#me();
    const complete = (loaded?: unknown) => {
      if (account === this.#me()) this.#complete(notification, kind, loaded, done);
    };
    if (kind.loadMore) kind.loadMore(notification, complete);
    else complete();
  };

  #me = () => this.platform.app.user.address.value;

  /**
   * Drops notifications that arrive late for an account that has signed out. "registered" answers a request for an address,
   * so it always passes.
   */
  #isOwn({ addr, msg }: AppNotification): boolean {
    const { addresses } = this.platform.sdk.addresses.storage;
    return !addr || msg === "registered" || addr === this.#me() || addresses.includes(addr);
  }

  #kindOf = (name?: string): Kind | undefined =>
    name && Object.hasOwn(this.messages, name) ? this.messages[name] : undefined;

  /** The queue adds the coins to the balance. Reporting a transaction twice would add coins again that are spent by now. */
  #reportToQueue({ txid, height }: AppNotification): void {
    if (!txid || !height || !this.#queued.add(txid)) return;
    this.platform.app.Actions.ws
      .transaction({ txid, height })
      .catch((error: unknown) => console.warn("[corvel] transaction not looked up:", error));
  }

  #complete(notification: AppNotification, kind: Kind, loaded: unknown, done?: () => void): void {
    if (this.isEnded) return;
    notification.loadedData = true;
    for (const listener of Object.values(kind.clbks ?? {})) listener?.(notification, loaded);
    if (!page._Node && !this.platform.app.television) {
      this.#play(notification, kind, loaded);
      if (!this.#show(notification, kind, loaded)) return;
      const title = !this.platform.focus && kind.header?.(notification);
      if (title) this.platform.titleManager?.add(title);
    }
    done?.();
  }

  #play(notification: AppNotification, { audio }: Kind, loaded: unknown): void {
    const { focus, sdk } = this.platform;
    if (!audio || page.cordova || !sdk.usersettings.meta.sound.value) return;
    const name = focus ? audio.focus : audio.unfocus;
    if (name && (!audio.if || audio.if(notification, loaded))) playSound(name);
  }

  /** Returns false if a toast was shown before. */
  #show(notification: AppNotification, kind: Kind, loaded: unknown): boolean {
    const isMuted = kind.refs?.all || (notification.RefID && kind.refs?.[notification.RefID]);
    const html = !isMuted && kind.fastMessage?.(notification, loaded);
    if (!html) return true;
    if (notification.txid && !this.showedIds.add(notification.txid)) return false;
    const toast: Toast = this.fastMessage(html);
    const close = () => this.closeToast(toast);
    kind.fastMessageEvents?.(notification, toast, close);
    kind.fastMessageEventsFst?.(notification, toast, close);
    notification.loaded = true;
    this.platform.sdk.notifications.addFromWs(notification);
    if (desktopIpc && !this.platform.focus) void showOnDesktop(html);
    return true;
  }
}
