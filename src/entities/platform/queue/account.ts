/** One signing address of the queue: its actions, whether the chain knows it, and its part of the stored queue. */
import { withTimeout } from "#shared/lib/async/timeout";
import { askAny } from "#entities/platform/node/quorum";
import { readAddress } from "#entities/platform/nodeFields";
import type { ChainRecord } from "#entities/platform/records/index";
import { Action, type ActionExport, type ActionSettings, type ActionStatus } from "./action";
import { errorCodesAndActions, type Code } from "./failures";
import type { Interaction } from "./page";
import { handleRejection, requestUnspents } from "./rejections";
import { inFuture, isFuture, MINUTE, readTime, SECOND, type Time } from "./times";
import { Unspents, type UnspentState } from "./unspents";

interface UserWaitRecord {
  /** Id of the action that the user is asked about. */
  action: string;
  error: Code;
}

export interface AccountExport {
  status: { value: boolean | null; updated: null; willChange: false };
  unspents: UnspentState;
  waitUserAction: UserWaitRecord | null;
  actions: { updated: Time; value: ActionExport[] };
}

const FREE_COINS_TIMEOUT_MS = 280 * SECOND;
const STATUS_RETRY_MS = MINUTE;
const STATUS_TIMEOUT_MS = 5 * SECOND;
/** A longer list of outputs is not stored, but loaded again after a reload. */
const MAX_STORED = 1000;
/** Actions with these rejections are restored after a reload, as are those that a node has refused. */
const RESTORED_REJECTIONS: Code[] = ["actions_rejectedFromNodes", "actions_checkFail", "newAttempt"];

const isWorthKeeping = ({ rejected }: ActionExport) =>
  !rejected || RESTORED_REJECTIONS.includes(rejected) || Object.hasOwn(errorCodesAndActions, rejected);
const noOutputs = (): UnspentState => ({ value: [], updated: null, height: 0, willChange: null });

export class Account extends Unspents {
  status: AccountExport["status"] = { value: null, updated: null, willChange: false };
  readonly actions: { value: Action[]; updated: Time } = { value: [], updated: null };
  waitUserAction: UserWaitRecord | null = null;
  /** The dialog that is open for one of the actions. */
  interaction: Interaction | null = null;
  /** A request for free coins has failed in this page. */
  checkRequestUnspentsInAnotherSession = false;
  /** The question that this page has asked. `waitUserAction` may also be one of another tab. */
  #ownQuestion: UserWaitRecord | null = null;
  #statusRequest?: Promise<unknown>;
  readonly #announced = new Set<string>();

  // ---- registration ----

  getStatus(): string {
    const profiles = this.getActions("userInfo");
    const pending = profiles.find((action) => action.isPending);
    if (this.status.value) return "registered";
    if (profiles.some(({ completed }) => completed)) return "undefined_status";
    if (!pending) return "not_in_progress_no_processing";
    if (pending.transaction) return "in_progress_transaction";
    if (this.unspents.value.length) return "in_progress_hasUnspents";
    return this.unspents.willChange ? "in_progress_wait_unspents" : "not_in_progress";
  }

  setStatus(isRegistered: unknown): void {
    this.status.value = Boolean(isRegistered);
  }

  /** Whether the chain has the account's profile. After a sign-in, a node is asked. */
  async isRegistered(): Promise<boolean> {
    if (this.status.value) return true;
    this.#statusRequest ??= withTimeout(this.#fetchStatus(), STATUS_TIMEOUT_MS, "account status").catch((error) => {
      console.warn("[action] status not known:", error);
      setTimeout(() => (this.#statusRequest = undefined), STATUS_RETRY_MS);
    });
    await this.#statusRequest;
    return Boolean(this.status.value);
  }

  async #fetchStatus(): Promise<void> {
    await askAny(this.parent.api, "getuserstate", [this.address], (state) => {
      if (readAddress(state) !== this.address) throw "actions_waitUserStatus";
    });
    this.setStatus(true);
    this.save();
  }

  checkAccountReadySend(): boolean {
    return Boolean(this.status.value) && this.unspents.value.length > 0 && this.isCurrentNetwork();
  }

  isCurrentAccount(): boolean {
    return this.parent.getCurrentAccount()?.address === this.address;
  }

  // ---- actions ----

  prepareAction(record: ChainRecord, priority?: number | null): Action {
    return new Action(this, record, priority);
  }

  addAction(record: ChainRecord, priority?: number | null, settings?: ActionSettings): Action {
    const action = new Action(this, record, priority, settings);
    const { subject } = action;
    const older = subject ? this.getActions(undefined, (other) => other.isOnItsWay && other.subject === subject) : [];
    const last = older.at(-1);
    const isSame = ({ object }: Action) => object.type === record.type && object.serialize?.() === record.serialize?.();
    if (last?.isPending && isSame(last)) return last;
    for (const other of older) {
      other.supersede();
      if (other.rejected) other.reject("actions_collision"); // it is not tried again
      other.announce();
    }
    // a refused transaction can still be mined, so the same content uses it again instead of a second one
    const isRefused = (other: Action) => other.stage === "abandoned" && !other.spendsCoins && isSame(other);
    const refused = subject || action.spendsCoins ? undefined : this.getActions(record.type, isRefused).at(-1);
    if (refused?.hex) action.adoptTransaction(refused);
    this.actions.value.push(action);
    return action;
  }

  getActions(type?: string, filter: (action: Action) => boolean = () => true): Action[] {
    return this.actions.value.filter((action) => (!type || action.object.type === type) && filter(action));
  }

  /** The actions that views show until they are in a block, as display forms or with `isRaw` as they are. */
  getTempActions(type?: string, filter?: (action: Action) => boolean, isRaw = false): unknown[] {
    const isTemporary = (action: Action) =>
      (!action.completed || Boolean(action.keep)) && (!action.rejected || action.controlReject());
    const found = this.getActions(type, filter).filter(isTemporary);
    return isRaw ? found : found.map((action) => action.get());
  }

  getActionById(id?: string): Action | undefined {
    return this.actions.value.find((action) => action.id === id);
  }

  async cancelAction(id: string): Promise<void> {
    const action = this.getActionById(id);
    if (!action) throw "actions_noAction";
    action.rejectedByUser();
  }

  /** Starts the next step of every action whose last one has ended. */
  processing(): void {
    const { willChange } = this.unspents;
    if (willChange && !isFuture(willChange.until)) {
      this.unspents.willChange = null;
      this.trigger();
    }
    if (this.waitUserAction || !this.isCurrentNetwork()) return;

    const uncompleted = this.actions.value.filter(({ completed }) => !completed);
    for (const action of uncompleted.toSorted((a, b) => a.priority - b.priority))
      action.processingWithIteractions().catch(() => {}); // the action keeps the reason
  }

  // ---- rejections ----

  /** Returns null when the rejection has been dealt with, else the code that remains. */
  async actionRejectedWithTriggers(action: Action, code: Code): Promise<Code | null> {
    try {
      await handleRejection(this, action, code);
    } catch (remaining) {
      action.save();
      return remaining as Code;
    }
    action.announce();
    return null;
  }

  requestUnspents(parameters: { reason: string }, options?: { proxy: string }) {
    return requestUnspents(this, parameters, options);
  }

  /** A faucet has accepted a request for free coins. Until they arrive or are late, no other request is made. */
  willChangeUnspentsCallback(id: unknown, { proxy }: { proxy: string }): void {
    this.unspents.willChange = { transaction: null, id, until: inFuture(FREE_COINS_TIMEOUT_MS), proxy };
    this.trigger();
  }

  startWaiting(record: UserWaitRecord): void {
    this.#ownQuestion = record;
    this.waitUserAction = record;
    this.trigger();
  }

  /** Closes the question that this page has asked, but not one of another tab. */
  clearThisWaitUserAction(): void {
    if (!this.#ownQuestion) return;
    this.#ownQuestion = null;
    this.waitUserAction = null;
    this.trigger();
  }

  releaseCheckInAnotherSession(): void {
    for (const action of this.actions.value) action.checkInAnotherSession = false;
    this.checkRequestUnspentsInAnotherSession = false;
  }

  // ---- events and storage ----

  trigger(action?: Action): void {
    this.parent.emit("change", { action, account: this });
    if (action) {
      this.parent.emit("action", { action, address: this.address });
      this.#announceStatus(action);
    }
    this.save();
  }

  triggerGlobal(): void {
    this.parent.emit("change", { account: this });
    for (const action of this.actions.value) this.#announceStatus(action);
  }

  /** Emits each status once: pending, completed and rejected. */
  #announceStatus(action: Action): void {
    const { status } = action;
    const mark = markOf(action.id, status);
    if (this.#announced.has(mark)) return;
    this.#announced.add(mark);
    this.parent.emit("actionFiltered", { action, address: this.address, status });
  }

  save(): void {
    this.parent.save();
  }

  export(): AccountExport {
    const { status, waitUserAction, actions } = this;
    const unspents = this.unspents.value.length > MAX_STORED ? noOutputs() : this.unspents;
    const value = actions.value.map((action) => action.export());
    return { status, unspents, waitUserAction, actions: { updated: actions.updated, value } };
  }

  /** `withcompleted`: the state comes from another tab that runs now, not from an earlier page. */
  import(stored: AccountExport, mode?: "withcompleted"): void {
    this.status.value ||= stored.status.value;
    const updated = readTime(stored.unspents.updated);
    if (updated && (!this.unspents.updated || this.unspents.updated < updated)) {
      const { willChange } = stored.unspents;
      const coinRequest = willChange && { ...willChange, until: readTime(willChange.until) };
      this.unspents = { ...stored.unspents, updated, willChange: coinRequest };
    }
    this.actions.updated = readTime(stored.actions.updated) ?? this.actions.updated;
    // the question of a closed page would block the queue forever
    if (mode && !this.#ownQuestion) this.waitUserAction = stored.waitUserAction;
    if (!this.waitUserAction) {
      this.interaction?.destroy?.();
      this.interaction = null;
    }
    for (const action of stored.actions.value) {
      try {
        this.#importAction(action, mode);
      } catch (error) {
        console.warn("[action] not restored:", error);
      }
    }
  }

  #importAction(stored: ActionExport, mode?: "withcompleted"): void {
    const known = this.getActionById(stored.id);
    if (known) {
      // this tab must not continue an action that another one has rejected
      if (!known.completed || stored.completed) known.import(stored);
      return;
    }
    const until = readTime(stored.until);
    const isDone = stored.completed && !stored.keep && !stored.settings?.card;
    if (until && !isFuture(until)) return;
    if (isDone && (!mode || this.#announced.has(markOf(stored.id, "completed")))) return;
    const restored = Action.restore(this, stored);
    if (isWorthKeeping(stored) || restored.txid) this.actions.value.push(restored);
    if (!mode && restored.status === "rejected") this.#announced.add(markOf(stored.id, "rejected")); // by the earlier page
  }

  /**
   * For a logout: removes all actions except refunds and signed payments that the receiver has no message about. Without
   * these, the user could pay twice after the next sign-in. The note to the receiver is deleted. Returns whether any are
   * left.
   */
  keepOpenPayments(): boolean {
    this.unspents = noOutputs();
    this.status.value = null;
    this.actions.value = this.actions.value.filter(
      ({ settings, txid }) => txid && (settings.card || settings.takesBack),
    );
    for (const { settings } of this.actions.value) delete settings.card?.note;
    return this.actions.value.length > 0;
  }

  /** Removes rejected actions, and completed ones that are not kept. Cancels the rest. */
  clear(): void {
    this.unspents = noOutputs();
    this.actions.value = this.actions.value.filter(
      (action) => action.isPending || (action.completed && Boolean(action.keep)),
    );
    for (const action of this.actions.value) action.rejectedByUser();
    this.save();
  }
}

const markOf = (id: string, status: ActionStatus) => `${status === "sent" ? "relay" : status}:${id}`;
