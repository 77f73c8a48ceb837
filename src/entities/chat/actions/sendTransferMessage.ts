import { transferCaption } from "#entities/chat/db/index";
import { useChatStore } from "#entities/chat/store/index";
import type { TransferInfo } from "#entities/chat/types";

interface NewTransferMessage extends Pick<TransferInfo, "txId" | "to"> {
  /** Identifies the transfer. Repeated calls store its message only once. */
  id: string;
  roomId: string;
  /** Coins, without the fee. */
  amount: number;
  note?: string;
}

/** Sends a message about coins that were transferred. Throws if it could not be stored. */
export async function sendTransferMessage({ id, roomId, note, ...sent }: NewTransferMessage): Promise<void> {
  const { address, messages, outbox } = useChatStore().getDbKit();
  async function sendOnce(): Promise<void> {
    if (await messages.getByClientId(id)) return;
    const transferInfo: TransferInfo = { ...sent, from: address, ...(note && { message: note }), proof: "seen" };
    const content = transferCaption(transferInfo);
    const message = { clientId: id, roomId, senderId: address, type: "transfer", content, transferInfo } as const;
    await outbox.submit(message, "send_transfer", transferInfo);
  }
  const { locks } = navigator;
  await (locks ? locks.request(`transfer message ${id}`, sendOnce) : sendOnce()); // all tabs call this at the same time
}
