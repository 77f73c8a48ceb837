import type { LocalMessage, TransferInfo } from "#entities/chat/types";
import { isEqual } from "#shared/lib/isEqual";
import { sortLocalMessagesTimelineAsc } from "./displayMessage";
import type { EventContext } from "./eventContext";
import { refreshLast } from "./lastMessage";

/**
 * Stores whether the transaction of a transfer exists. Several messages can claim the same one. It counts for the first
 * message that `judge` accepts, even if that was deleted since. For the others, it is missing.
 */
export async function writeTransferProof(
  { db }: EventContext,
  txId: string,
  judge: (message: LocalMessage) => Partial<TransferInfo>,
): Promise<void> {
  await db.changeMessages(async () => {
    const rows = await db.messages.where("transferInfo.txId").equals(txId).toArray();
    let isClaimed = false;
    for (const row of sortLocalMessagesTimelineAsc(rows)) {
      const found: Partial<TransferInfo> = isClaimed ? { proof: "missing" } : judge(row);
      const transferInfo = { ...row.transferInfo!, ...found };
      isClaimed ||= !["missing", undefined].includes(transferInfo.proof);
      if (isEqual(transferInfo, row.transferInfo)) continue;
      await db.messages.update(row.localId!, { transferInfo });
      await refreshLast(db, row.localId!);
    }
  });
}
