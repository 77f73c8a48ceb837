import { computed, type ComputedRef } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { useWalletStore } from "#entities/platform/wallet/index";
import { peerOf } from "#features/rooms/index";

export interface Payee {
  address: string;
  name: string;
}

/** Who gets the coins that are sent from a conversation of two; nobody elsewhere. */
export function usePayee(room: () => DisplayRoom | undefined): ComputedRef<Payee | undefined> {
  const wallet = useWalletStore();
  const chat = useChatStore();
  return computed(() => {
    const shown = room();
    const address = shown && peerOf(shown);
    return address && wallet.canPay(address) ? { address, name: chat.getDisplayName(address) } : undefined;
  });
}
