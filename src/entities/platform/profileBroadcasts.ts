import { withTimeout } from "#shared/lib/timeout";
import type { Actions, Action, UserInfo } from "./legacy";

/**
 * Sends profile records, one per address at a time: a broadcast that is repeated while the first still runs waits for
 * that one, so that no second profile transaction is ever queued.
 */
export class ProfileBroadcasts {
  private readonly pending = new Map<string, Promise<Action>>();

  constructor(private readonly queue: Actions) {}

  async broadcast(address: string, record: UserInfo): Promise<Action> {
    let queued = this.pending.get(address);
    if (!queued) {
      queued = this.queueRecord(address, record);
      this.pending.set(address, queued);
      queued.catch(() => this.pending.delete(address));
    }
    const action = await queued;
    try {
      await awaitTransaction(action);
      this.pending.delete(address);
      return action;
    } catch (error) {
      if (action.rejected) this.pending.delete(address);
      throw error;
    }
  }

  forget(address: string): void {
    this.pending.delete(address);
  }

  private async queueRecord(address: string, record: UserInfo): Promise<Action> {
    try {
      await withTimeout(this.queue.addAccount(address).loadUnspents(), 15_000, "loadUnspents");
    } catch (error) {
      console.warn("[appInit] preload unspents before UserInfo broadcast failed:", error);
    }
    const action = await this.queue.addActionAndSendIfCan(record, null, address);
    if (!action) throw new Error("No action returned from addActionAndSendIfCan");
    return action;
  }
}

/** Throws the bare reason of a rejection, so that callers can read a node's code from it. */
function hasTransaction(action: Action): boolean {
  if (action.transaction || action.completed) return true;
  // oxlint-disable-next-line no-throw-literal
  if (action.rejected) throw String(action.rejected);
  return false;
}

async function awaitTransaction(action: Action): Promise<void> {
  if (hasTransaction(action)) return;
  let failure: unknown;
  try {
    await action.processingWithIteractions(true);
  } catch (error) {
    failure = error;
  }
  if (hasTransaction(action)) return;
  throw failure ?? new Error("UserInfo broadcast did not produce a transaction");
}
