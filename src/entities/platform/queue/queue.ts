/**
 * The queue of chain actions. It sends records as transactions when the account can pay, follows them until the chain
 * has them, and keeps them in storage meanwhile, so that neither a reload nor a second tab loses or repeats one.
 */
import { storeFreeingSpace } from "#shared/lib/storage/storageQuota";
import { askAll } from "#entities/platform/node/quorum";
import { asRecord, readNumber } from "#entities/platform/nodeFields";
import type { ChainRecord } from "#entities/platform/records/index";
import { Account, type AccountExport } from "./account";
import type { Action, ActionExport, ActionSettings, ActionStatus } from "./action";
import type { NodeClient, QueueApp } from "./page";
import { VerifiedTransactions } from "./verifiedTransactions";

export interface QueueEvents {
  change: { account: Account; action?: Action };
  action: { action: Action; address: string };
  /** An action is pending, completed or rejected for the first time. */
  actionFiltered: { action: Action; address: string; status: ActionStatus };
}

type Event = keyof QueueEvents;
type Listener = (payload: any) => void; // each event has its own payload; `on` gives the listener its type

const STORAGE_KEY = "actions_v0";
/** Nothing is broadcast before it is stored, so when storage is full, less important entries give way. */
const pageStorage = { getItem: (key: string) => localStorage.getItem(key), setItem: storeFreeingSpace };
const PROCESS_INTERVAL_MS = 3000;
/** Coins per virtual byte. */
const MIN_FEE_RATE = 0.00001;
/** After a notification from one node, the others need some time to list the new outputs too. */
const LIST_DELAY_MS = 8000;

export class Actions {
  readonly app: QueueApp;
  readonly api: NodeClient;
  readonly verifiedTransactions: VerifiedTransactions;
  readonly #storage: Pick<Storage, "getItem" | "setItem">;
  #accounts: Record<string, Account> = {};
  /** Accounts that were signed out on this page. Other tabs may still have them, or have signed them in again. */
  readonly #removed = new Set<string>();
  /** The stored data of removed accounts, which is written back unchanged. */
  #untouched: Record<string, AccountExport> = {};
  readonly #listeners = new Map<Event, Listener[]>();
  readonly #named = new Map<Event, Map<string, Listener>>();
  #timer?: ReturnType<typeof setInterval>;
  #isStarted = false;
  #isWatching = false;
  /** The storage entry as this queue last read or wrote it. */
  #stored: string | null = null;
  #isUnsaved = false;
  #feeRate = 0;

  constructor(app: QueueApp, api: NodeClient, storage: Pick<Storage, "getItem" | "setItem"> = pageStorage) {
    this.app = app;
    this.api = api;
    this.verifiedTransactions = new VerifiedTransactions(api);
    this.#storage = storage;
  }

  init(): void {
    if (this.#isStarted) return;
    this.#isStarted = true;
    this.load();
    this.#watchOtherTabs();
    this.processing();
    this.#timer = setInterval(() => this.processing(), PROCESS_INTERVAL_MS);
  }

  async prepare(done?: () => void): Promise<void> {
    this.init();
    done?.();
  }

  destroy(): void {
    clearInterval(this.#timer);
    this.#isStarted = false;
    this.#listeners.clear();
    this.#accounts = {};
    this.#stored = null; // so that a step that is still running reads the queue again, and doesn't store an empty one
  }

  #watchOtherTabs(): void {
    if (this.#isWatching) return;
    this.#isWatching = true;
    this.app.platform.sdk.syncStorage.on("change", STORAGE_KEY, ({ oldValue, newValue }) => {
      if (oldValue !== newValue) this.readOtherTabs();
    });
    globalThis.addEventListener?.("beforeunload", () => {
      for (const account of Object.values(this.#accounts)) account.clearThisWaitUserAction();
    });
  }

  // ---- storage ----

  load(): void {
    this.#accounts = {};
    this.#stored = null;
    this.#import();
  }

  /** Applies the changes of other tabs. */
  readOtherTabs(): void {
    for (const account of this.#import("withcompleted")) account.triggerGlobal();
  }

  #import(mode?: "withcompleted"): Account[] {
    try {
      const text = this.#storage.getItem(STORAGE_KEY);
      if (text === this.#stored) return [];
      this.#stored = text;
      const all = Object.entries(JSON.parse(text || "{}") as Record<string, AccountExport>);
      this.#untouched = Object.fromEntries(all.filter(([address]) => this.#removed.has(address)));
      const accounts = all.filter(([address]) => !this.#removed.has(address));
      return accounts.map(([address, stored]) => {
        const account = this.addAccount(address);
        account.import(stored, mode);
        return account;
      });
    } catch (error) {
      console.warn("[action] stored queue not read:", error);
      return [];
    }
  }

  save(): void {
    this.#import("withcompleted");
    this.#write();
  }

  #write(): void {
    const accounts = Object.entries(this.#accounts).map(([address, account]) => [address, account.export()]);
    this.#isUnsaved = !this.#store({ ...this.#untouched, ...Object.fromEntries(accounts) });
    if (this.#isUnsaved) this.#dropOutdated();
  }

  #store(accounts: Record<string, AccountExport>): boolean {
    const text = JSON.stringify(accounts);
    try {
      this.#storage.setItem(STORAGE_KEY, text);
      this.#stored = text;
      return true;
    } catch (error) {
      console.warn("[action] queue not stored:", error);
      return false;
    }
  }

  /**
   * When storage is full: removes stored actions that are still "queued" there, though they are sent or refused by now.
   */
  #dropOutdated(): void {
    const accounts = JSON.parse(this.#stored || "{}") as Record<string, AccountExport>;
    const isUpToDate = ({ id, ttxid, transaction }: ActionExport) =>
      ttxid || transaction || (this.getActionById(id)?.stage ?? "queued") === "queued";
    for (const { actions } of Object.values(accounts)) actions.value = actions.value.filter(isUpToDate);
    this.#store(accounts);
  }

  /** Whether storage has the text. Stores the queue again if another tab has overwritten it. */
  hasStored(text: string): boolean {
    try {
      const isStored = () => Boolean(this.#storage.getItem(STORAGE_KEY)?.includes(text));
      if (!isStored()) this.save();
      return isStored();
    } catch {
      return false;
    }
  }

  // ---- accounts and actions ----

  addAccount(address: string): Account {
    const known = this.#accounts[address];
    if (known) return known;
    const account = new Account(address, this);
    // the caller started before the logout, so its result is dropped
    if (this.#removed.has(address) && !account.isSignedIn) return account;
    this.#accounts[address] = account;
    const stored = this.#untouched[address];
    this.#removed.delete(address);
    delete this.#untouched[address];
    if (stored) account.import(stored);
    return account;
  }

  /** For a logout, in every tab: deletes an account here and in storage, except for payments whose outcome is unknown. */
  removeAccount(address: string): void {
    this.#removed.delete(address); // another tab may have stored it again
    this.#import("withcompleted");
    const account = this.addAccount(address);
    delete this.#accounts[address];
    if (account.keepOpenPayments()) this.#untouched[address] = account.export();
    this.#removed.add(address);
    this.#write();
  }

  getAccounts(): Record<string, Account> {
    return this.#accounts;
  }

  getCurrentAccount(): Account | undefined {
    return this.#accounts[this.app.user.address.value ?? ""];
  }

  processing(): void {
    if (this.#isUnsaved) this.save(); // there may be space again
    for (const account of Object.values(this.#accounts)) account.processing();
  }

  addAction(address: string, record: ChainRecord, priority?: number | null, settings?: ActionSettings): Action {
    if (!address) throw "address";
    if (!record) throw "object";
    const action = this.addAccount(address).addAction(record, priority, settings);
    action.announce();
    return action;
  }

  /**
   * Queues a record and tries to send it at once. Returns the action if it was sent or stays in the queue. Throws the
   * reason if it was rejected.
   */
  async addActionAndSendIfCan(
    record: ChainRecord,
    priority?: number | null,
    address: string | null = this.app.user.address.value,
    settings: ActionSettings = {},
  ): Promise<Action> {
    const signer = address || this.app.user.address.value;
    if (!signer) throw "actions_address";
    const action = this.addAction(signer, record, priority, settings);
    const { account } = action;
    if ((await account.isRegistered()) && !account.unspents.updated) await account.updateUnspents().catch(() => {});
    if (!account.checkAccountReadySend()) return action;

    // with the code in this list, a profile is not rejected but stays queued until the account's coins can be spent:
    // one confirmation is enough, so that doesn't take long
    const mayWaitForCoins = record.type === "userInfo";
    try {
      await action.processingWithIteractions(mayWaitForCoins ? ["actions_noinputs_wait"] : true);
    } catch (failure) {
      if (settings.rejectIfError && !action.rejected && !action.txid) {
        action.reject("cantsendnow");
        action.announce();
        throw failure;
      }
    }
    if (action.rejected && !action.isOnItsWay) throw action.rejected;
    return action;
  }

  async cancelAction(address: string, id: string): Promise<void> {
    if (!address) throw "actions_noAddress";
    if (!id) throw "actions_actionId";
    const account = this.#accounts[address];
    if (!account) throw "actions_noAccount";
    await account.cancelAction(id);
  }

  getActionById(id: string): Action | undefined {
    return Object.values(this.#accounts)
      .flatMap(({ actions }) => actions.value)
      .find((action) => action.id === id);
  }

  getActionsByApp(application: string): Action[] {
    return (
      this.getCurrentAccount()?.getActions(undefined, ({ settings }) => settings.application === application) ?? []
    );
  }

  /** Coins per virtual byte: the lowest estimate of all nodes, fetched once. Until they reply, the minimum. */
  async estimateFee(): Promise<number> {
    if (this.#feeRate) return this.#feeRate;
    this.#feeRate = MIN_FEE_RATE;
    const answers = await askAll(this.api, "estimateSmartFee", [1]);
    const rates = answers.map((answer) => readNumber(asRecord(answer).feerate));
    if (rates.length) this.#feeRate = Math.max(MIN_FEE_RATE, Math.min(...rates));
    return this.#feeRate;
  }

  // ---- events ----

  /** Called with notifications of the chain. */
  readonly ws = {
    transaction: async (_notice: { txid: string; height: number }): Promise<void> => {
      await new Promise((resolve) => setTimeout(resolve, LIST_DELAY_MS));
      const accounts = Object.values(this.#accounts).filter((account) => account.isCurrentNetwork());
      await Promise.all(accounts.map((account) => account.loadUnspents()));
    },
    block: ({ difference = 0 }: { difference?: number }): void => {
      for (const account of Object.values(this.#accounts)) account.addConfirmations(difference > 0 ? difference : 1);
    },
  };

  on<E extends Event>(event: E, listener: (payload: QueueEvents[E]) => void): void {
    this.#listeners.set(event, [...(this.#listeners.get(event) ?? []), listener]);
  }

  off<E extends Event>(event: E, listener: (payload: QueueEvents[E]) => void): void {
    const others = this.#listeners.get(event)?.filter((other) => other !== listener);
    this.#listeners.set(event, others ?? []);
  }

  /** Sets the listener with that name, or without `listener` removes it. */
  clbk<E extends Event>(event: E, name: string, listener?: (payload: QueueEvents[E]) => void): void {
    const named = this.#named.get(event) ?? new Map<string, Listener>();
    if (listener) this.#named.set(event, named.set(name, listener));
    else named.delete(name);
  }

  emit<E extends Event>(event: E, payload: QueueEvents[E]): void {
    const listeners = [...(this.#listeners.get(event) ?? []), ...(this.#named.get(event)?.values() ?? [])];
    for (const listener of listeners) listener(payload);
  }
}
