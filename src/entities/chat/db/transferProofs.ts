import type { LocalMessage, TransferInfo } from "#entities/chat/types";
import { isEqual } from "#shared/lib/isEqual";
import { sortLocalMessagesTimelineAsc } from "./displayMessage";
import type { EventContext } from "./eventContext";
import { refreshLast } from "./lastMessage";

/**
 * Stores whether the transaction of a transfer exists. Several messages can claim the same one. It counts for the first one
 * that `judge` accepts, even if that was deleted since, and is missing for the others.
 */
export async function writeTransferProof(
  { db }: EventContext,
  txId: string,
  judge: (message: LocalMessage) => Partial<TransferInfo>,
): Promise<void> {
  await db.changeMessages(async () => {
    const rows = await db.messages.where("transferInfo.txId").equals(txId).toArray();
    let isTaken = false;
    for (const row of sortLocalMessagesTimelineAsc(rows)) {
      const found: Partial<TransferInfo> = isTaken ? { proof: "missing" } : judge(row);
      const transferInfo = { ...row.transferInfo!, ...found };
      isTaken ||= !["missing", undefined].includes(transferInfo.proof);
      if (isEqual(transferInfo, row.transferInfo)) continue;
      await db.messages.update(row.localId!, { transferInfo });
      await refreshLast(db, row.localId!);
    }
  });
}
