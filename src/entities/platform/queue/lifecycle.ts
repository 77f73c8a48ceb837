/**
 * The state of a chain action. The methods here change it; `import` in `action.ts` takes it over from storage.
 *
 *   queued ── sign ──▶ signed ── markSent ──▶ sent ── setCompleted ──▶ completed
 *
 * `reject` ends each of the first three. Without a signed transaction that is final. A signed one can still be mined
 * until a conflicting one is:
 *
 *   a payment        refunding ── markReplaced ──▶ refunded ── markConflicted ──▶ rejected
 *   anything else    abandoned ── markConflicted ──▶ rejected
 *
 * A payment is whatever moves more than a fee: a transfer, a donation, a boost. The queue keeps looking it up, and
 * completes it if it is mined after all. When a node has it and refuses the refund, `retry` leads back to "sent". Anything
 * else is looked up only if a newer action has superseded it.
 *
 * A temporary rejection leads to "postponed", and `retry` back to where the action was.
 */
import type { ActionExport, ActionSettings, ActionStatus } from "./action";
import type { Code } from "./failures";
import type { Output } from "./options";
import { LOOKUP_INTERVAL_MS, HOUR, inFuture, MINUTE, SECOND, type Time } from "./times";
import type { UnspentOutput } from "./unspents";

/** Follows from the stored fields, and is not stored itself. */
export type Stage =
  /** Nothing is signed. */
  | "queued"
  /** No node has acknowledged the signed transaction, though one may have it. */
  | "signed"
  /** A node has it. */
  | "sent"
  /** In a block, or needless since the chain has the same already. */
  | "completed"
  /** Refused for now; tried again after `rejectWait`. */
  | "postponed"
  /** A payment that failed or was cancelled. Its refund is on its way, and either of the two can be mined. */
  | "refunding"
  /** The refund or another conflicting transaction is in a block, though not at all nodes yet. */
  | "refunded"
  /** Any other action that failed, and can still be mined. */
  | "abandoned"
  /** Failed, and can't be mined. */
  | "rejected";

const FIRST_CHECK_MS = 35 * SECOND;
const RETRY_DELAY_MS = 2 * MINUTE;

export abstract class Lifecycle {
  settings: ActionSettings = {};
  /** The action must be signed before, and is forgotten then. */
  until: Time = null;

  // once a node has the transaction, its id moves from `ttxid` to `transaction`; `txid` returns it in both cases
  /** The id of the signed transaction until a node has it. */
  readonly ttxid?: string;
  /** The id once a node has it. */
  readonly transaction: string | null = null;
  /** The signed transaction. It is broadcast again and again until it is in a block or fails. */
  readonly hex?: string;
  /** The outputs that it spends. Kept when the transaction is discarded, since the next one has to share one of them. */
  readonly inputs: UnspentOutput[] = [];
  /** The payments and the change. Emptied once the balance no longer has to add the change. */
  readonly outputs: Output[] = [];
  /** When a node took it. */
  readonly sent: Time = null;
  /** The nodes are not asked about it before. */
  readonly checkConfirmationUntil: Time = null;
  /** How often the nodes have replied. */
  readonly attempts: number = 0;

  readonly completed: boolean = false;
  /** Why it failed. */
  readonly rejected: Code | null = null;
  /** The end of a temporary rejection. */
  readonly rejectWait: Time = null;

  /** Whether the action is a payment. */
  abstract get isRefundable(): boolean;
  /** Unix seconds before which the transaction must not be mined, or 0. */
  abstract get delayedUntil(): number;
  /** Notifies the listeners, and saves. */
  abstract announce(): void;

  get stage(): Stage {
    if (this.rejected) {
      if (this.rejectWait) return "postponed";
      if (!this.canBeMined) return "rejected";
      if (!this.isRefundable) return "abandoned";
      return this.settings.isOutdated ? "refunded" : "refunding";
    }
    if (this.completed) return "completed";
    if (this.transaction) return "sent";
    return this.ttxid ? "signed" : "queued";
  }

  /** The status that events report. */
  get status(): ActionStatus {
    const { stage } = this;
    if (stage === "completed" || stage === "sent") return stage;
    return this.rejected && stage !== "refunding" ? "rejected" : "relay";
  }

  get isPending(): boolean {
    return !this.completed && !this.rejected;
  }

  /** Whether its outcome is open. An abandoned action counts as failed, though it may still be mined. */
  get isOnItsWay(): boolean {
    return this.isPending || this.stage === "postponed" || this.stage === "refunding";
  }

  /** On its way, and not replaced: its inputs are reserved. */
  get isCurrent(): boolean {
    return this.isOnItsWay && !this.settings.isOutdated;
  }

  /** The id of the signed transaction, whether or not a node has it. */
  get txid(): string | undefined {
    return this.transaction ?? this.ttxid;
  }

  /** Whether there is a signed transaction, and neither it nor a conflicting one has won. */
  get canBeMined(): boolean {
    return Boolean(this.txid && !this.completed && this.inputs.length);
  }

  protected set(state: Partial<ActionExport>): void {
    Object.assign(this, state);
  }

  sign(transaction: Required<Pick<ActionExport, "ttxid" | "hex" | "inputs" | "outputs">>): void {
    this.set(transaction);
  }

  /** Takes over the transaction of a refused action with the same content, so that the chain never has both. */
  adoptTransaction(refused: Lifecycle): void {
    const { txid, hex, inputs } = refused;
    this.set({ ttxid: txid, hex, inputs });
    refused.set({ inputs: [] });
  }

  /** Back to "queued": another transaction is signed in place of this one. */
  discardTransaction(): void {
    this.set({ ttxid: undefined, hex: undefined, outputs: [] });
    this.set({ sent: null, transaction: null, checkConfirmationUntil: null, attempts: 0 });
  }

  /** The chain has had the same before: no transaction is needed. */
  dropTransaction(): void {
    this.discardTransaction();
    this.set({ inputs: [] });
  }

  /** A node has it. */
  markSent(): void {
    const { txid, delayedUntil } = this;
    const minedFrom = delayedUntil * SECOND || Date.now();
    if (delayedUntil) this.until = new Date(minedFrom + 12 * HOUR);
    const checkConfirmationUntil = new Date(minedFrom + FIRST_CHECK_MS);
    const sent = this.sent ?? new Date();
    this.set({ transaction: txid, ttxid: undefined, attempts: 1, sent, checkConfirmationUntil });
    this.announce();
  }

  /** The nodes were asked about it. */
  markChecked(hasReply: boolean): void {
    this.set({ attempts: this.attempts + Number(hasReply), checkConfirmationUntil: inFuture(LOOKUP_INTERVAL_MS) });
  }

  /** The balance no longer adds the change: the nodes list it, or it is spent, or there will be none. */
  expectNoChange(): void {
    this.set({ outputs: [] });
  }

  protected complete(): void {
    const transaction = this.txid ?? null;
    this.set({ transaction, hex: undefined, completed: true, rejected: null, rejectWait: null });
  }

  reject(code: Code): Code {
    this.set({ rejected: code, rejectWait: null, outputs: [] });
    return code;
  }

  /** Makes the rejection temporary. A repeated one does not move its end. */
  postpone(): void {
    this.set({ rejectWait: this.rejectWait ?? inFuture(RETRY_DELAY_MS) });
  }

  retry(): void {
    this.set({ rejected: null, rejectWait: null });
  }

  /** A newer action on the same subject takes its place. What is signed is followed to its end. */
  supersede(): void {
    this.settings = { ...this.settings, isOutdated: true };
    if (!this.txid) this.reject("actions_collision");
  }

  /** A node has a conflicting transaction in a block: this one counts as failed. */
  markReplaced(): void {
    if (!this.rejected || !this.settings.isOutdated) this.reject("actions_rejectedFromNodes_ignore");
    this.settings = { ...this.settings, isOutdated: true };
    this.announce();
  }

  /** A conflicting transaction has won: this one can't be mined any more, and is not looked up again. */
  markConflicted(): void {
    this.set({ inputs: [] });
    this.markReplaced();
  }
}
