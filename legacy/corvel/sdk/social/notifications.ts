/** The notifications that the user was shown. The newest ones outlive the page. */
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import { kits } from "#entities/platform/records/index";
import { NOTIFICATIONS_SUFFIX, takeWithinQuota } from "#shared/lib/storage/storageQuota";
import { callBack, type Done } from "../../callbacks";
import type { Platform } from "../../platform";
import { writeText, storedKeys, readText } from "../../localStorage";

/** As it came, and what its kind has loaded for it: people, posts and comments. */
export interface AppNotification {
  txid?: string;
  msg?: string;
  /** Of a payment: who has sent it, and what arrived. */
  address?: string;
  tx?: { coinbase?: unknown; amount?: number } | null;
  nblock?: number;
  time?: number | string;
  nTime?: number | string;
  /** Seconds; absent while the user has not seen it. */
  seen?: number;
  [field: string]: any;
}

interface Stored {
  block?: number;
  notifications?: object[];
}

const KEPT = 150;
/** Of a post. Others write them, and the storage is small. */
const POST_LENGTH = 1000;
const NO_RELATIONS = {
  blocking: [],
  subscribers: [],
  subscribes: [],
  recomendedSubscribes: [],
  blocking_loaded: false,
  subscribers_loaded: false,
  subscribes_loaded: false,
};

const page = globalThis as { _OpenApi?: boolean };

function exportValue(value: any): unknown {
  if (typeof value.export !== "function") return value;
  const form = value.export();
  if (value.type === "userInfo") Object.assign(form, NO_RELATIONS);
  // the body of an article is no text, and no list shows it
  if (value.type === "share") form.m = typeof form.m === "string" ? form.m.slice(0, POST_LENGTH) : "";
  return { exported: form, type: value.type };
}

const exportNotice = (notification: AppNotification): object =>
  Object.fromEntries(
    Object.entries(notification)
      .filter(([, value]) => value)
      .map(([name, value]) => [name, exportValue(value)]),
  );

function importValue(value: any): unknown {
  if (!value?.exported) return value;
  const { exported, type } = value;
  const shown = new kits.alias[type === "accSet" ? "settings" : type]();
  shown._import(type === "userInfo" ? { ...exported, ...NO_RELATIONS } : exported);
  return shown;
}

/** Nothing where it can't be read any more. */
function importNotice(stored: object): AppNotification[] {
  try {
    return [Object.fromEntries(Object.entries(stored).map(([name, value]) => [name, importValue(value)]))];
  } catch (error) {
    console.warn("[corvel] notification not restored:", error);
    return [];
  }
}

const timeOf = ({ time, nTime }: AppNotification): number => Number(time ?? nTime) || 0;

/** Each transaction once, the newest ones. */
function worthKeeping(notifications: AppNotification[]): AppNotification[] {
  const known = new Set<string>();
  return notifications
    .filter(({ txid }) => !txid || (!known.has(txid) && known.add(txid)))
    .toSorted((a, b) => timeOf(b) - timeOf(a))
    .slice(0, KEPT);
}

/** As JSON. Only as many as have room. */
function listOf(notifications: AppNotification[]): string {
  const texts = notifications.map((notification) => JSON.stringify(exportNotice(notification)));
  return `[${takeWithinQuota(texts, ({ length }) => length).join()}]`;
}

const noListeners = () => ({
  added: {} as Record<string, ((notifications: AppNotification[], isNew: true) => void) | null | undefined>,
  seen: {} as Record<string, (() => void) | null | undefined>,
});

export class Notifications {
  readonly #platform: Platform;
  /** `block`: up to which they are known. Without a list until `init`. */
  storage: { block?: number; notifications?: AppNotification[] } = {};
  inited = false;
  clbks = noListeners();
  /** From this height on some may be missing: the last attempt to ask for them has failed. */
  missingFrom?: number;
  /** The list as it was last written: most blocks change only the height beside it. */
  #written?: string;
  /** What the storage held when this tab last used it. */
  #known?: string | null;
  #isCleared = false;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => {
    this.storage = {};
    this.clbks = noListeners();
    this.inited = false;
    this.missingFrom = undefined;
    this.#written = undefined;
    this.#known = undefined;
  };

  #key(): string | undefined {
    const address = this.#platform.sdk.address.hvra()?.address;
    return address && `${address}${NOTIFICATIONS_SUFFIX}`;
  }

  init = async (): Promise<void> => {
    if (page._OpenApi) throw "openapi";
    this.inited = true;
    this.load();
    this.storage.block ||= this.#platform.currentBlock;
    this.storage.notifications ??= [];
  };
  initcl = (done?: Done): void => callBack(this.init(), done);

  load = (): void => {
    const key = this.#key();
    this.import(key ? this.#read(key) : {});
  };

  /** What is damaged or can't be reached counts as nothing. */
  #read(key: string): Stored {
    this.#known = readText(key);
    try {
      return JSON.parse(this.#known ?? "null") ?? {};
    } catch (error) {
      console.warn("[corvel] notifications not read:", error);
      return {};
    }
  }

  import = ({ block, notifications }: Stored): void => {
    const restored = Array.isArray(notifications) ? notifications.flatMap(importNotice) : [];
    if (restored.length) this.storage.notifications = restored;
    if (block) this.storage.block = block;
    this.#written = undefined;
  };

  export = (): Stored => ({
    block: this.storage.block,
    notifications: (this.storage.notifications ?? []).map(exportNotice),
  });

  save = (): void => {
    this.#written = undefined;
    this.#write();
  };

  #write(): void {
    if (!this.#isCleared) this.clearlocalstorage();
    const key = this.#key();
    if (!key || !this.#platform.currentBlock || !this.inited) return;
    this.#takeOver(key);
    this.#written ??= listOf(worthKeeping(this.storage.notifications ?? []));
    const block = Number(this.missingFrom ?? this.storage.block) || 0;
    writeText(key, `{"block":${block},"notifications":${this.#written}}`);
    this.#known = readText(key);
  }

  /** What other tabs have listed, and what was seen there. */
  #takeOver(key: string): void {
    if (readText(key) === this.#known) return;
    const { notifications } = this.#read(key);
    const known = new Map(this.storage.notifications?.map((notification) => [notification.txid, notification]));
    let isSeenThere = false;
    for (const theirs of Array.isArray(notifications) ? (notifications as AppNotification[]) : []) {
      const own = known.get(theirs.txid);
      if (!own && theirs.txid) this.storage.notifications?.push(...importNotice(theirs));
      if (!own || own.seen || !theirs.seen) continue;
      own.seen = theirs.seen;
      isSeenThere = true;
    }
    this.#written = undefined;
    if (isSeenThere) this.#tellSeen();
  }

  /** Removes lists of earlier formats, of any account. */
  clearlocalstorage = (): void => {
    this.#isCleared = true;
    for (const key of storedKeys())
      if (key.includes("notificationsv") && !key.includes(NOTIFICATIONS_SUFFIX)) writeText(key, null);
  };

  addFromWs = (notification: AppNotification): void => {
    notification.nblock ||= this.#platform.currentBlock;
    const isOwn = notification.address === this.#platform.sdk.address.hvra()?.address;
    // change that comes back is no news, a reward is
    if (notification.msg === "transaction" && isOwn && !notification.tx?.coinbase) return;
    if (!this.storage.notifications) return;
    this.storage.notifications.unshift(notification);
    for (const listener of Object.values(this.clbks.added)) listener?.([notification], true);
    this.save();
  };

  find = (txid: string): AppNotification | undefined =>
    this.storage.notifications?.find((notification) => notification.txid === txid);

  #see(notifications: (AppNotification | undefined)[]): void {
    for (const notification of notifications) if (notification) notification.seen = this.#platform.currentTime();
    this.save();
    this.#tellSeen();
  }
  #tellSeen(): void {
    for (const listener of Object.values(this.clbks.seen)) listener?.();
  }
  seen = (txids: string[]): void => this.#see(txids.map(this.find));
  seenall = (): void => {
    desktopIpc?.send("electron-notification-close", "all");
    this.#see((this.storage.notifications ?? []).filter(({ seen }) => !seen));
  };

  wsBlock = (height: number): void => {
    if (height > (this.storage.block ?? 0)) this.storage.block = height;
    this.#write();
  };
}
