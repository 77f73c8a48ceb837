import { onScopeDispose, watch } from "vue";
import { onChainActivity } from "#entities/auth/index";
import { sendTransferMessage } from "#entities/chat/actions/index";
import { useChatStore } from "#entities/chat/store/index";
import type { LocalMessage } from "#entities/chat/types";
import { findTransaction, formatUnits, useWalletStore, type SentTransfer } from "#entities/platform/wallet/index";
import { useTranslator } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { followTransfers } from "./followTransfers";

/** How long the notice about a cancelled transfer is shown. */
const CANCELLED_SHOWN_MS = 5000;

/**
 * Runs while an account is active. Refreshes the balance, checks the transfers in messages, and announces sent transfers: to
 * the receiver by a message, and to the user by a toast if that conversation is not open. This also works when the outcome
 * is known only after a lost response or a reload.
 */
export function useWallet(): void {
  const wallet = useWalletStore();
  const chat = useChatStore();
  const { t } = useTranslator();
  const { toast, lastingToast } = useToast();
  onScopeDispose(onChainActivity(wallet.refreshSoon));
  const announced = new Set<string>();

  const senderOf = ({ roomId, senderId }: LocalMessage) => {
    const isOwn = senderId === chat.accountAddress;
    const isFromPeer = !isOwn && chat.storedRoomMap.get(roomId)?.isGroup === false;
    return { isOwn, payee: isFromPeer ? chat.accountAddress : undefined };
  };
  watch(
    () => chat.chatDbKitRef,
    (kit, _, onCleanup) => kit && onCleanup(followTransfers(kit, findTransaction, senderOf)),
    { immediate: true },
  );

  async function announce({ id, txId, to, amount, message, acknowledge }: SentTransfer): Promise<void> {
    announced.add(id);
    const { roomId, note } = message;
    try {
      if (roomId) await sendTransferMessage({ id, roomId, txId, to, amount: amount / 10 ** 8, note });
    } catch (error) {
      console.error("[wallet] transfer message not stored:", error);
      return void announced.delete(id); // retried when the list changes again
    }
    acknowledge();
    if (!roomId || roomId !== chat.activeRoomId) toast(t("wallet.sent", { amount: formatUnits(amount) }), "success");
  }

  watch(
    [() => wallet.unannouncedTransfers, () => chat.chatDbKitRef],
    ([transfers, kit]) => kit && transfers.filter(({ id }) => !announced.has(id)).forEach(announce),
    { immediate: true },
  );
  watch(
    () => wallet.failedTransfer,
    (transfer, _, onCleanup) => {
      if (!transfer) return;
      const text = t("wallet.notSent", { amount: formatUnits(transfer.amount) });
      const { isCancelled, acknowledge } = transfer;
      onCleanup(lastingToast(text, isCancelled ? "info" : "error", { label: t("wallet.close"), run: acknowledge }));
      if (isCancelled) setTimeout(acknowledge, CANCELLED_SHOWN_MS);
    },
    { immediate: true },
  );
}
