/**
 * An action of the queue: its chain record, how it is stored, and how views show it. `lifecycle.ts` has its
 * state, and `processing.ts` decides what to do with it next.
 */
import { makeid } from "#entities/platform/lib/random";
import { kits, type ChainRecord } from "#entities/platform/records/index";
import type { Account } from "./account";
import { assemble, type Assembled } from "./assembly";
import { tryExclusive } from "./tabLocks";
import { errorCodesAndActions, type Code } from "./failures";
import { Lifecycle } from "./lifecycle";
import { lookUpAtAllNodes } from "./lookup";
import { ActionOptions, type KindRules } from "./options";
import { planPayment, type PaymentPlan } from "./payment";
import { processAndHandle, takeStep } from "./processing";
import { endConflicting, refund } from "./replacement";
import { isSuperseded } from "./sending";
import { DAY, HOUR, inFuture, readTime, type Time } from "./times";

export interface TransferMessage {
  /** The conversation with the receiver, if there is one. */
  roomId?: string;
  note?: string;
}

export interface ActionSettings {
  /** Rejects the action if its first attempt fails before anything is signed. */
  rejectIfError?: boolean | string[];
  /** Coins. */
  calculateFee?: number;
  /** The application that asked for the action. */
  application?: string;
  /**
   * For the chat message that tells the receiver of a payment. Deleted once it is sent. It never leaves the device
   * otherwise.
   */
  card?: TransferMessage;
  /** Makes this action a refund: it double-spends the payment with that id, back to its sender. */
  takesBack?: string;
  /** The user has cancelled the action. */
  readonly isCalledOff?: boolean;
  /** A newer action on the same subject, or a conflicting transaction, has replaced it. */
  readonly isOutdated?: boolean;
}

export type ActionStatus = "rejected" | "completed" | "sent" | "relay";

const SIGN_TIMEOUT_MS = 12 * HOUR;
/** Long enough to learn after a holiday how a payment ended. */
const KEEP_PAYMENT_MS = 30 * DAY;
const STORED_TIMES = [
  "added",
  "until",
  "sent",
  "rejectWait",
  "checkedUntil",
  "updated",
  "checkConfirmationUntil",
] as const;
const COPIED = ["priority", "inputs", "outputs", "attempts", "transaction", "ttxid", "hex"] as const;
const STORED = [...COPIED, ...STORED_TIMES, "id", "settings", "keep", "completed", "rejected"] as const;

/** The stored form. Times are ISO texts there. */
export type ActionExport = ReturnType<Action["export"]>;

export class Action extends Lifecycle {
  readonly account: Account;
  id = makeid();
  object: ChainRecord;
  options: KindRules;
  /** Lower goes first. */
  priority: number;
  added: Time = new Date();
  updated: Time = null;
  /** Whether the action stays in storage when it is completed. */
  keep: unknown;

  /** The record's own check, `canSend`, is not repeated before. */
  checkedUntil: Time = null;
  /** This page has already tried to deal with the rejection. */
  checkInAnotherSession = false;
  /** Whether the action was restored from storage, where an earlier page or another tab has written it. */
  isRestored = false;
  #fingerprint = "";
  #running?: Promise<void>;

  constructor(account: Account, record: ChainRecord, priority?: number | null, settings: ActionSettings = {}) {
    super();
    this.account = account;
    this.object = record;
    this.settings = { ...settings }; // callers may pass the same object again
    this.options = ActionOptions.objects[record.type] ?? {};
    this.priority = priority || this.options.priority || 3;
    this.keep = this.options.keep ?? false;
    this.until = inFuture(this.spendsCoins ? KEEP_PAYMENT_MS : SIGN_TIMEOUT_MS);
  }

  get subject(): string | undefined {
    return this.options.subject?.(this) || undefined;
  }

  /** Unix seconds before which the transaction must not be mined, or 0. */
  get delayedUntil(): number {
    const time = this.options.delayedNtime?.(this) ?? 0;
    return time > Date.now() / 1000 ? time : 0;
  }

  /** Whether the transaction moves more than a fee. */
  get spendsCoins(): boolean {
    return Boolean(this.settings.takesBack || this.options.amount?.(this));
  }

  /** Whether the action is a payment: if it fails, it is refunded. */
  get isRefundable(): boolean {
    return this.spendsCoins && !this.settings.takesBack;
  }

  /** Whether the action is a plain transfer of coins, without a record. */
  get isTransfer(): boolean {
    return Boolean(this.options.isTransfer && !this.settings.takesBack);
  }

  // ---- completion ----

  /** The transaction is in a block. */
  setCompleted(): void {
    this.complete();
    endConflicting(this);
    this.options.change?.(this, this.account);
    this.announce();
  }

  /** Cancels the action. A payment that is signed already is refunded at once, since a node may have it by now. */
  rejectedByUser(): void {
    this.settings = { ...this.settings, isCalledOff: true };
    this.reject("actions_rejectedByUser");
    this.announce();
    if (this.stage !== "refunding") return;
    refund(this);
    this.account.processing();
  }

  // ---- storage ----

  export() {
    const fields = Object.fromEntries(STORED.map((name) => [name, this[name]]));
    return { ...(fields as Pick<Action, (typeof STORED)[number]>), expObject: this.object.export(true) };
  }

  /** Throws for a kind that the registry lacks. */
  static restore(account: Account, stored: ActionExport): Action {
    const action = new Action(account, readRecord(stored));
    action.import(stored);
    action.isRestored = true;
    return action;
  }

  /** Applies a newer state from another tab. A completed action stays completed. */
  import(stored: ActionExport): void {
    // a superseded action stays superseded, whichever tab has written last
    if (stored.settings?.isOutdated) this.settings = { ...this.settings, isOutdated: true };
    const updated = readTime(stored.updated);
    if (this.updated && (!updated || updated <= this.updated)) return;
    const copied = Object.fromEntries(COPIED.map((name) => [name, stored[name]]));
    const times = Object.fromEntries(STORED_TIMES.map((name) => [name, readTime(stored[name])]));
    // earlier versions gave up what the nodes had lost; it is followed again
    const rejected = stored.rejected === "actions_rejectedFromNodes" ? null : (stored.rejected ?? null);
    const completed = this.completed || stored.completed;
    const { inputs = [], outputs = [] } = stored; // earlier versions left them out
    this.set({ ...copied, ...times, inputs, outputs, rejected, completed });
    this.id = stored.id || this.id;
    this.settings = stored.settings ?? {};
    this.keep = stored.keep || this.keep;
    this.object = readRecord(stored);
    this.options = ActionOptions.objects[this.object.type] ?? {};
    this.#fingerprint = this.#computeFingerprint();
  }

  #computeFingerprint(): string {
    return JSON.stringify({ ...this.export(), updated: undefined });
  }

  /** Whether any stored field has changed since the last call. */
  setUpdated(): boolean {
    const fingerprint = this.#computeFingerprint();
    if (fingerprint === this.#fingerprint) return false;
    this.#fingerprint = fingerprint;
    // always later than before, even if the clock was set back: other tabs keep the newer state
    this.updated = new Date(Math.max(Date.now(), (this.updated?.getTime() ?? 0) + 1));
    return true;
  }

  save(): void {
    if (this.setUpdated()) this.account.save();
  }

  /** Notifies the listeners, and saves. */
  announce(): void {
    if (this.setUpdated()) this.account.trigger(this);
  }

  // ---- processing ----

  /** Takes one step towards a block. Throws the reason when it can't. */
  processing(): Promise<void> {
    return takeStep(this);
  }

  /** Takes one step and deals with its failure. A call during a step shares its result. */
  processingWithIteractions(rejectIfError?: boolean | string[]): Promise<void> {
    this.#running ??= tryExclusive(`chain action ${this.id}`, "actions_tryingsend", () =>
      processAndHandle(this, rejectIfError),
    ).finally(() => (this.#running = undefined));
    return this.#running;
  }

  /** Supersedes a profile when another device has published a newer one. */
  async stopIfSuperseded(): Promise<void> {
    if (await isSuperseded(this)) this.supersede();
  }

  /** Whether the queue can deal with the code. */
  controlReject(code: Code | null = this.rejected): boolean {
    if (!code) return true;
    return (
      Boolean(this.options.attentionIfReJectCodes?.includes(code as number)) ||
      Object.hasOwn(errorCodesAndActions, code)
    );
  }

  /** 1 when more nodes have the transaction in a block than don't know it, -1 when fewer, else 0. */
  async checkTransactionWide(): Promise<number> {
    const { confirmed, unknown } = await lookUpAtAllNodes(this.account.parent.api, this.transaction!);
    return Math.sign(confirmed - unknown);
  }

  /** What a payment would spend and cost. Nothing is signed. */
  planPayment(): Promise<PaymentPlan> {
    return planPayment(this);
  }

  /** Builds the transaction without sending it, to learn its fee. */
  prepareTransaction(fee = 0): Promise<Assembled> {
    return assemble(this, false, fee);
  }

  packError(failure: unknown): string {
    return failure instanceof Error ? failure.message : JSON.stringify(failure);
  }

  logerror(payload: object): void {
    const { Logger } = this.account.parent.app;
    if (Logger) Logger.error({ err: "TRANSACTION_ERROR", code: 802, payload });
    else console.warn("[action] transaction refused:", payload);
  }

  // ---- for lists ----

  /** The record as views show it, with its state in the queue. */
  get(): Record<string, unknown> {
    const isKnown = this.object.type in kits.c;
    const record = () => (isKnown ? readRecord(this.export()) : { ...this.object });
    const shown = (this.object.alias?.() ?? record()) as Record<string, unknown>;
    const { account, transaction, rejected } = this;
    const { txidEdit } = shown;
    return Object.assign(shown, {
      txid: txidEdit || transaction || this.id,
      ...(transaction ? this.isPending && { temp: true } : { relay: true }),
      ...(txidEdit ? { editing: true } : {}),
      actor: account.address,
      type: this.object.type,
      id: shown.id || transaction || this.id,
      address: shown.address || account.address,
      time: this.added,
      timeUpd: this.added,
      optype: this.object.typeop?.() ?? this.object.type,
      inputs: this.inputs,
      outputs: this.outputs,
      checkSend: Boolean(this.checkedUntil),
      actionId: this.id,
      ...(rejected && { rejected }),
      __action: this,
    });
  }
}

function readRecord({ expObject }: Pick<ActionExport, "expObject">): ChainRecord {
  const form = expObject as { type: string };
  const Kind = kits.c[form.type];
  if (!Kind) throw new Error(`Unknown kind of record: ${form.type}`);
  const record = new Kind();
  record.import(form);
  return record;
}
