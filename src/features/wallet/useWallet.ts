import { onScopeDispose, watch } from "vue";
import { onChainActivity } from "#entities/auth/index";
import { sendTransferMessage } from "#entities/chat/actions/index";
import { useChatStore } from "#entities/chat/store/index";
import type { LocalMessage } from "#entities/chat/types";
import { findTransaction, formatUnits, useWalletStore, type SentTransfer } from "#entities/platform/wallet/index";
import { useTranslator } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { followTransfers } from "./followTransfers";

/** So long it is told that something has ended as its sender wished. */
const WISHED_MS = 5000;

/**
 * What accompanies the account's coins on every page. It keeps the balance fresh, and tells of coins that went out, also when
 * that was found out only after a lost answer or a reload: the receiver by a message where there is a conversation, and the
 * sender by a notice where that conversation isn't open. It also looks whether the coins that messages tell of were paid.
 */
export function useWallet(): void {
  const wallet = useWalletStore();
  const chat = useChatStore();
  const { t } = useTranslator();
  const { toast, lastingToast } = useToast();
  onScopeDispose(onChainActivity(wallet.refreshSoon));
  const begun = new Set<string>();

  const writerOf = ({ roomId, senderId }: LocalMessage) => {
    const isOwn = senderId === chat.accountAddress;
    const isFromPeer = !isOwn && chat.storedRoomMap.get(roomId)?.isGroup === false;
    return { isOwn, payee: isFromPeer ? chat.accountAddress : undefined };
  };
  watch(
    () => chat.chatDbKitRef,
    (kit, _, onCleanup) => kit && onCleanup(followTransfers(kit, findTransaction, writerOf)),
    { immediate: true },
  );

  async function tell({ id, txId, to, amount, card, acknowledge }: SentTransfer): Promise<void> {
    begun.add(id);
    const { roomId, note } = card;
    try {
      if (roomId) await sendTransferMessage({ id, roomId, txId, to, amount: amount / 10 ** 8, note });
    } catch (error) {
      console.error("[wallet] transfer message not stored:", error);
      return void begun.delete(id); // tried again with the next news of the chain
    }
    acknowledge();
    if (!roomId || roomId !== chat.activeRoomId) toast(t("wallet.sent", { amount: formatUnits(amount) }), "success");
  }

  watch(
    [() => wallet.unannouncedTransfers, () => chat.chatDbKitRef],
    ([untold, kit]) => kit && untold.filter(({ id }) => !begun.has(id)).forEach(tell),
    { immediate: true },
  );
  watch(
    () => wallet.failedTransfer,
    (transfer, _, onCleanup) => {
      if (!transfer) return;
      const words = t("wallet.notSent", { amount: formatUnits(transfer.amount) });
      const { isCalledOff, acknowledge } = transfer;
      onCleanup(lastingToast(words, isCalledOff ? "info" : "error", { label: t("wallet.close"), run: acknowledge }));
      if (isCalledOff) setTimeout(acknowledge, WISHED_MS);
    },
    { immediate: true },
  );
}
