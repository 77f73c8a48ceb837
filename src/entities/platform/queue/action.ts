/**
 * One chain record on its way: queued, sent, confirmed or rejected. `processing.ts` takes it one step further; the times
 * in it are guards that are stored with it, so that they hold after a reload and in other tabs.
 */
import { makeid } from "../lib/random.ts";
import { kits, type ChainRecord } from "../records/index.ts";
import type { Account } from "./account.ts";
import { assemble, type Assembled } from "./assembly.ts";
import { exclusively } from "./exclusively.ts";
import { errorCodesAndActions, type Code } from "./failures.ts";
import { lookUpWide } from "./lookup.ts";
import { ActionOptions, type KindRules, type Payment } from "./options.ts";
import { planPayment, type PaymentPlan } from "./payment.ts";
import { processAndHandle, takeStep } from "./processing.ts";
import { endReplaced, takeBack } from "./replacement.ts";
import { isOvertaken } from "./sending.ts";
import { DAY, HOUR, inFuture, readTime, SECOND, type Time } from "./times.ts";
import type { UnspentOutput } from "./unspents.ts";

export interface TransferCard {
  /** The conversation with the receiver, if there is one. */
  roomId?: string;
  note?: string;
}

export interface ActionSettings {
  /** Whether, or for which codes, a caller wants no second attempt. */
  rejectIfError?: boolean | string[];
  /** Coins. */
  calculateFee?: number;
  /** The application that asked for the action. */
  application?: string;
  /** How a payment's receiver is told of it, until that is done. Unlike the record, this stays on the device. */
  card?: TransferCard;
  /** The id of an action whose coins this one sends back to their owner. */
  takesBack?: string;
  /** Its sender no longer wants it. */
  isCalledOff?: boolean;
  /** There is a newer change of the same: a node that gets this one after that would undo it. */
  isOutdated?: boolean;
}

/**
 * Where an action stands. It follows from what is stored, and is not stored itself. The whole way is queued, unanswered, sent,
 * completed; `replacement.ts` sees to those that leave it.
 */
export type Stage =
  /** No node has got it. */
  | "queued"
  /** It is signed, and no node has said yet that it has got it. */
  | "unanswered"
  /** A node has it, and a block will. */
  | "sent"
  | "completed"
  /** Refused, and tried again after `rejectWait`. */
  | "postponed"
  /** Ended for its sender, while some node may still bring it to the chain. */
  | "givenUp"
  /** Ended, and nothing can come of it. */
  | "rejected";

export type ActionStatus = "rejected" | "completed" | "sent" | "relay";

const SEND_WITHIN = 12 * HOUR;
/** Whoever comes back after a holiday still learns what became of a payment. */
const REMEMBER_PAYMENT = 30 * DAY;
const FIRST_CHECK_MS = 35 * SECOND;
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

/** The stored form; times are texts there. */
export type ActionExport = ReturnType<Action["export"]>;

export class Action {
  readonly account: Account;
  id = makeid();
  object: ChainRecord;
  options: KindRules;
  /** Lower goes first. */
  priority: number;
  settings: ActionSettings;
  added: Time = new Date();
  /** It must be sent before, and is forgotten then. */
  until: Time = inFuture(SEND_WITHIN);
  updated: Time = null;
  keep: unknown;

  /** The record's own check is not asked again until then. */
  checkedUntil: Time = null;
  /** The id of what is signed, until a node has it. */
  ttxid?: string;
  /** What is signed. The nodes are given it again and again, until none of them says that a block lacks it. */
  hex?: string;
  /** What it spends, or would have spent: should there be another transaction for it, that spends one of them. */
  inputs?: UnspentOutput[] = [];
  outputs?: Payment[] = [];

  sent: Time = null;
  transaction: string | null = null;
  checkConfirmationUntil: Time = null;
  /** How often nodes have been asked about what is signed. */
  attempts = 0;
  completed = false;
  rejected: Code | null = null;
  /** When the rejection ends by itself. */
  rejectWait: Time = null;

  /** This page has done what it can about the rejection. */
  checkInAnotherSession = false;
  /** Comes from another page, or from storage. */
  isRestored = false;
  #fingerprint = "";
  #running?: Promise<void>;

  constructor(account: Account, record: ChainRecord, priority?: number | null, settings: ActionSettings = {}) {
    this.account = account;
    this.object = record;
    this.settings = { ...settings }; // callers may hand in the same ones again
    this.options = ActionOptions.objects[record.type] ?? {};
    this.priority = priority || this.options.priority || 3;
    this.keep = this.options.keep ?? false;
    if (this.spendsCoins) this.until = inFuture(REMEMBER_PAYMENT);
  }

  get stage(): Stage {
    if (this.rejected && this.rejectWait) return "postponed";
    if (this.rejected) return this.mayArrive ? "givenUp" : "rejected";
    if (this.completed) return "completed";
    if (this.transaction) return "sent";
    return this.ttxid ? "unanswered" : "queued";
  }

  get status(): ActionStatus {
    const { stage } = this;
    if (stage === "completed" || stage === "sent") return stage;
    return this.rejected && !this.isUndecided ? "rejected" : "relay";
  }

  get isPending(): boolean {
    return !this.completed && !this.rejected;
  }

  /** Pending now, or again after a while, or nobody knows yet how it ends. */
  get isOnItsWay(): boolean {
    return this.isPending || this.stage === "postponed" || this.isUndecided;
  }

  /** Whether its transaction may have reached a node. */
  get hasLeft(): boolean {
    return Boolean(this.txid);
  }

  /** Of what is signed, also while no node has said that it has got it. */
  get txid(): string | undefined {
    return this.transaction ?? this.ttxid;
  }

  get subject(): string | undefined {
    return this.options.subject?.(this) || undefined;
  }

  /** Whether some node may still bring it to the chain. */
  get mayArrive(): boolean {
    return this.hasLeft && !this.completed && Boolean(this.inputs?.length);
  }

  /** Another may take its place. */
  get givesWay(): boolean {
    return !this.isOnItsWay || Boolean(this.settings.isOutdated);
  }

  /** Unix seconds before which it must not be mined, or 0. */
  get delayedUntil(): number {
    const time = this.options.delayedNtime?.(this) ?? 0;
    return time > Date.now() / 1000 ? time : 0;
  }

  /** Whether more than a fee leaves the account: then there is but one transaction, whatever becomes of its answer. */
  get spendsCoins(): boolean {
    return Boolean(this.settings.takesBack || this.options.amount?.(this));
  }

  get isPayment(): boolean {
    return Boolean(this.options.isPayment && !this.settings.takesBack);
  }

  /** Coins that were refused or called off, and may still arrive. */
  get isGivenUp(): boolean {
    return this.spendsCoins && !this.settings.takesBack && this.stage === "givenUp";
  }

  /** Given up, and its coins are not back yet: nobody knows whether they stay. */
  get isUndecided(): boolean {
    return this.isGivenUp && !this.settings.isOutdated;
  }

  /** Whether it was sent as that transaction, and nobody knows yet how that ends. */
  isSought(txid: string): boolean {
    return this.transaction === txid && this.stage === "sent";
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

  /** Takes over a newer state from another tab; a completed action stays completed. */
  import(stored: ActionExport): void {
    if (stored.settings?.isOutdated) this.settings.isOutdated = true; // for good, whichever tab has written last
    const updated = readTime(stored.updated);
    if (this.updated && (!updated || updated <= this.updated)) return;
    const { id, settings, rejected, keep } = stored;
    for (const name of COPIED) Object.assign(this, { [name]: stored[name] });
    this.id = id || this.id;
    this.settings = settings ?? {};
    this.rejected = rejected === "actions_rejectedFromNodes" ? null : (rejected ?? null); // earlier versions: it is looked for
    this.completed ||= stored.completed;
    this.keep = keep || this.keep;
    for (const name of STORED_TIMES) this[name] = readTime(stored[name]);
    this.object = readRecord(stored);
    this.options = ActionOptions.objects[this.object.type] ?? {};
    this.#fingerprint = this.#print();
  }

  #print(): string {
    return JSON.stringify({ ...this.export(), updated: undefined });
  }

  /** Whether something has changed since it was last asked. */
  setUpdated(): boolean {
    const fingerprint = this.#print();
    if (fingerprint === this.#fingerprint) return false;
    this.#fingerprint = fingerprint;
    // other tabs keep what is newer, also after the clock was set back
    this.updated = new Date(Math.max(Date.now(), (this.updated?.getTime() ?? 0) + 1));
    return true;
  }

  save(): void {
    if (this.setUpdated()) this.account.save();
  }

  /** Tells the listeners, and saves. */
  announce(): void {
    if (this.setUpdated()) this.account.trigger(this);
  }

  // ---- the way to the chain ----

  /** One step; fails with the reason why it goes no further. */
  processing(): Promise<void> {
    return takeStep(this);
  }

  /** A change that another device has published since stays. */
  async yieldToNewer(): Promise<void> {
    if (!(await isOvertaken(this))) return;
    this.settings.isOutdated = true;
    if (!this.hasLeft) this.reject("actions_collision");
  }

  /** Ends the action, also one that waits for another attempt. */
  reject(code: Code): Code {
    this.rejectWait = null;
    this.outputs = []; // no change is awaited
    return (this.rejected = code);
  }

  markSent(): void {
    const { txid, delayedUntil } = this;
    this.transaction = txid!;
    delete this.ttxid;
    this.attempts = 1;
    this.sent ??= new Date();
    const minedFrom = delayedUntil * SECOND || Date.now();
    if (delayedUntil) this.until = new Date(minedFrom + 12 * HOUR);
    this.checkConfirmationUntil = new Date(minedFrom + FIRST_CHECK_MS);
    this.announce();
  }

  /** Before another transaction takes the place of this one. Frees the outputs. */
  forgetSend(): void {
    for (const name of ["ttxid", "hex", "outputs"] as const) delete this[name];
    this.sent = this.transaction = this.checkConfirmationUntil = null;
    this.attempts = 0;
  }

  setCompleted(): void {
    this.transaction = this.txid ?? null;
    this.rejected = this.rejectWait = null;
    this.completed = true;
    delete this.hex;
    endReplaced(this);
    this.options.change?.(this, this.account);
    this.announce();
  }

  /** A step, and what can be done about its failure. Who calls while a step runs gets the outcome of that one. */
  processingWithIteractions(rejectIfError?: boolean | string[]): Promise<void> {
    this.#running ??= exclusively(`chain action ${this.id}`, "actions_tryingsend", () =>
      processAndHandle(this, rejectIfError),
    ).finally(() => (this.#running = undefined));
    return this.#running;
  }

  /** Whether the queue knows what to do about the code. */
  controlReject(code: Code | null = this.rejected): boolean {
    if (!code) return true;
    return (
      Boolean(this.options.attentionIfReJectCodes?.includes(code as number)) ||
      Object.hasOwn(errorCodesAndActions, code)
    );
  }

  /** 1 when more nodes have the transaction in a block than don't know it, -1 when fewer, else 0. */
  async checkTransactionWide(): Promise<number> {
    const { confirmed, unknown } = await lookUpWide(this.account.parent.api, this.transaction!);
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

  // ---- what becomes of a rejection ----

  rejectedByUser(): void {
    this.settings.isCalledOff = true;
    this.reject("actions_rejectedByUser");
    this.announce();
    if (!this.isUndecided) return;
    takeBack(this); // while the request that carries the payment may still hang
    this.account.processing();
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

  /** The record as views show it, with what the queue knows of it. */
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
