import { computed, type ComputedRef } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { useWalletStore } from "#entities/platform/wallet/index";
import { othersIn, peerOf } from "#features/rooms/index";

export interface Payee {
  address: string;
  name: string;
}

/** The other person of a conversation of two; nobody where a third has come in. */
export function onlyOtherIn(room: DisplayRoom): string | undefined {
  const address = peerOf(room);
  return othersIn(room).every((other) => other === address) ? address : undefined;
}

/** Who gets the coins that are sent from a conversation of two; nobody elsewhere. */
export function usePayee(room: () => DisplayRoom | undefined): ComputedRef<Payee | undefined> {
  const wallet = useWalletStore();
  const chat = useChatStore();
  return computed(() => {
    const shown = room();
    const address = shown && onlyOtherIn(shown);
    return address && wallet.canPay(address) ? { address, name: chat.getDisplayName(address) } : undefined;
  });
}
