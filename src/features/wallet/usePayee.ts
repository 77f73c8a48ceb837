import { computed, type ComputedRef } from "vue";
import type { DisplayRoom } from "#entities/chat/types";
import { useWalletStore } from "#entities/platform/wallet/index";
import { othersIn, peerOf } from "#features/rooms/index";

/** The other person of a conversation of two; nobody where a third has come in. */
export function onlyOtherIn(room: DisplayRoom): string | undefined {
  const address = peerOf(room);
  return othersIn(room).every((other) => other === address) ? address : undefined;
}

/** The address that gets the coins which are sent from a conversation of two; none elsewhere. */
export function usePayee(room: () => DisplayRoom | undefined): ComputedRef<string | undefined> {
  const wallet = useWalletStore();
  return computed(() => {
    const shown = room();
    const address = shown && onlyOtherIn(shown);
    return address && wallet.canPay(address) ? address : undefined;
  });
}
