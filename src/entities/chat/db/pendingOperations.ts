import { type Collection, Dexie } from "dexie";
import type { ChatDatabase } from "./database";
import type { OperationType, PendingOp } from "./rows";

export type OperationOf<T extends OperationType> = Extract<PendingOp, { type: T }>;

/** The room's operations that the outbox has not completed, in their order. */
export const operationsIn = (db: ChatDatabase, roomId: string): Collection<PendingOp, number> =>
  db.pendingOps.where("[roomId+createdAt]").between([roomId, Dexie.minKey], [roomId, Dexie.maxKey]);

export async function operationsOf<T extends OperationType>(
  db: ChatDatabase,
  roomId: string,
  type: T,
): Promise<OperationOf<T>[]> {
  return (await operationsIn(db, roomId).toArray()).filter((op) => op.type === type) as OperationOf<T>[];
}
