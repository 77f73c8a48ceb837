import { onScopeDispose, watch } from "vue";
import { onChainActivity } from "#entities/auth/index";
import { sendTransferMessage } from "#entities/chat/actions/index";
import { useChatStore } from "#entities/chat/store/index";
import { formatUnits, useWalletStore, type SentTransfer } from "#entities/platform/wallet/index";
import { useTranslator } from "#shared/i18n/index";
import { useToast } from "#shared/lib/toast";

/**
 * What accompanies the account's coins on every page. It keeps the balance fresh, and tells of coins that went out, also when that was found out only after a lost answer or a reload: the receiver by a
 * message where there is a conversation, and the sender by a notice where that conversation isn't open.
 */
export function useWallet(): void {
  const wallet = useWalletStore();
  const chat = useChatStore();
  const { t } = useTranslator();
  const { toast } = useToast();
  onScopeDispose(onChainActivity(wallet.refreshSoon));
  const begun = new Set<string>();

  async function tell({ id, txId, to, amount, card, settle }: SentTransfer): Promise<void> {
    begun.add(id);
    const { roomId, note } = card;
    try {
      if (roomId) await sendTransferMessage({ id, roomId, txId, to, amount: amount / 10 ** 8, note });
    } catch (error) {
      console.error("[wallet] transfer message not stored:", error);
      return void begun.delete(id); // tried again with the next news of the chain
    }
    settle();
    if (!roomId || roomId !== chat.activeRoomId) toast(t("wallet.sent", { amount: formatUnits(amount) }), "success");
  }

  watch(
    [() => wallet.untoldTransfers, () => chat.chatDbKitRef],
    ([untold, kit]) => kit && untold.filter(({ id }) => !begun.has(id)).forEach(tell),
    { immediate: true },
  );
  watch(
    () => wallet.unsentTransfer,
    (transfer) => transfer && toast(t("wallet.notSent", { amount: formatUnits(transfer.amount) }), "error", 8000),
  );
}
