/** The list of notifications. The newest ones are stored. */
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import { kits } from "#entities/platform/records/index";
import { NOTIFICATIONS_SUFFIX, takeWithinQuota } from "#shared/lib/storage/storageQuota";
import { callBack, type Done } from "../../callbacks";
import type { Platform } from "../../platform";
import { writeText, storedKeys, readText } from "../../localStorage";

/** A notification as it was received, together with the loaded users, posts and comments. */
export interface AppNotification {
  txid?: string;
  msg?: string;
  /** For payments: the sender, and the received output. */
  address?: string;
  tx?: { coinbase?: unknown; amount?: number } | null;
  nblock?: number;
  time?: number | string;
  nTime?: number | string;
  /** When the user saw it, in seconds. */
  seen?: number;
  [field: string]: any;
}

interface Stored {
  block?: number;
  notifications?: object[];
}

const MAX_STORED = 150;
/** Other users' posts could fill the storage. */
const MAX_POST_LENGTH = 1000;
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
  const exported = value.export();
  if (value.type === "userInfo") Object.assign(exported, NO_RELATIONS);
  // the content of an article is not a text, and the list doesn't show it
  if (value.type === "share") exported.m = typeof exported.m === "string" ? exported.m.slice(0, MAX_POST_LENGTH) : "";
  return { exported, type: value.type };
}

const exportNotification = (notification: AppNotification): object =>
  Object.fromEntries(
    Object.entries(notification)
      .filter(([, value]) => value)
      .map(([name, value]) => [name, exportValue(value)]),
  );

function importValue(value: any): unknown {
  if (!value?.exported) return value;
  const { exported, type } = value;
  const display = new kits.alias[type === "accSet" ? "settings" : type]();
  display._import(type === "userInfo" ? { ...exported, ...NO_RELATIONS } : exported);
  return display;
}

/** Returns an empty list if the stored notification is damaged. */
function importNotification(stored: object): AppNotification[] {
  try {
    return [Object.fromEntries(Object.entries(stored).map(([name, value]) => [name, importValue(value)]))];
  } catch (error) {
    console.warn("[corvel] notification not restored:", error);
    return [];
  }
}

const timeOf = ({ time, nTime }: AppNotification): number => Number(time ?? nTime) || 0;

/** Removes duplicates and old notifications. */
function selectForStorage(notifications: AppNotification[]): AppNotification[] {
  const seenIds = new Set<string>();
  return notifications
    .filter(({ txid }) => !txid || (!seenIds.has(txid) && seenIds.add(txid)))
    .toSorted((a, b) => timeOf(b) - timeOf(a))
    .slice(0, MAX_STORED);
}

/** As JSON, limited to the available space. */
function toStoredList(notifications: AppNotification[]): string {
  const texts = notifications.map((notification) => JSON.stringify(exportNotification(notification)));
  return `[${takeWithinQuota(texts, ({ length }) => length).join()}]`;
}

const noListeners = () => ({
  added: {} as Record<string, ((notifications: AppNotification[], isNew: true) => void) | null | undefined>,
  seen: {} as Record<string, (() => void) | null | undefined>,
});

export class Notifications {
  readonly #platform: Platform;
  /** `block` is the height up to which notifications are loaded. The list is undefined before `init`. */
  storage: { block?: number; notifications?: AppNotification[] } = {};
  inited = false;
  clbks = noListeners();
  /** Set if loading missed notifications has failed: the height from which they are missing. */
  missingFrom?: number;
  /** The list as it was last written. Most blocks change only `block`, so it needn't be serialized again. */
  #serialized?: string;
  /** The stored text when this tab last read or wrote it. */
  #storedText?: string | null;
  #hasRemovedOldFormats = false;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => {
    this.storage = {};
    this.clbks = noListeners();
    this.inited = false;
    this.missingFrom = undefined;
    this.#serialized = undefined;
    this.#storedText = undefined;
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

  /** Returns an empty object if the stored text is damaged. */
  #read(key: string): Stored {
    this.#storedText = readText(key);
    try {
      return JSON.parse(this.#storedText ?? "null") ?? {};
    } catch (error) {
      console.warn("[corvel] notifications not read:", error);
      return {};
    }
  }

  import = ({ block, notifications }: Stored): void => {
    const restored = Array.isArray(notifications) ? notifications.flatMap(importNotification) : [];
    if (restored.length) this.storage.notifications = restored;
    if (block) this.storage.block = block;
    this.#serialized = undefined;
  };

  export = (): Stored => ({
    block: this.storage.block,
    notifications: (this.storage.notifications ?? []).map(exportNotification),
  });

  save = (): void => {
    this.#serialized = undefined;
    this.#write();
  };

  #write(): void {
    if (!this.#hasRemovedOldFormats) this.clearlocalstorage();
    const key = this.#key();
    if (!key || !this.#platform.currentBlock || !this.inited) return;
    this.#mergeOtherTabs(key);
    this.#serialized ??= toStoredList(selectForStorage(this.storage.notifications ?? []));
    const block = Number(this.missingFrom ?? this.storage.block) || 0;
    writeText(key, `{"block":${block},"notifications":${this.#serialized}}`);
    this.#storedText = readText(key);
  }

  /** Merges notifications that other tabs have added or marked as seen. */
  #mergeOtherTabs(key: string): void {
    if (readText(key) === this.#storedText) return;
    const { notifications } = this.#read(key);
    const existing = new Map(this.storage.notifications?.map((notification) => [notification.txid, notification]));
    let hasNewlySeen = false;
    for (const theirs of Array.isArray(notifications) ? (notifications as AppNotification[]) : []) {
      const ours = existing.get(theirs.txid);
      if (!ours && theirs.txid) this.storage.notifications?.push(...importNotification(theirs));
      if (!ours || ours.seen || !theirs.seen) continue;
      ours.seen = theirs.seen;
      hasNewlySeen = true;
    }
    this.#serialized = undefined;
    if (hasNewlySeen) this.#notifySeen();
  }

  /** Removes the lists of earlier versions, for all accounts. */
  clearlocalstorage = (): void => {
    this.#hasRemovedOldFormats = true;
    for (const key of storedKeys())
      if (key.includes("notificationsv") && !key.includes(NOTIFICATIONS_SUFFIX)) writeText(key, null);
  };

  addFromWs = (notification: AppNotification): void => {
    notification.nblock ||= this.#platform.currentBlock;
    const isOwn = notification.address === this.#platform.sdk.address.hvra()?.address;
    // the change of the user's own payment is no reason for a notification, but a reward is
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
    this.#notifySeen();
  }
  #notifySeen(): void {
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
