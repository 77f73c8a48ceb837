import { computed, type ComputedRef } from "vue";
import type { DisplayRoom } from "#entities/chat/types";
import { useWalletStore } from "#entities/platform/wallet/index";
import { othersIn, peerOf } from "#features/rooms/index";

/** The other person in a chat of two. Undefined if a third person has joined. */
export function onlyOtherIn(room: DisplayRoom): string | undefined {
  const address = peerOf(room);
  return othersIn(room).every((other) => other === address) ? address : undefined;
}

/** The address that receives coins sent from a chat of two. Undefined in groups. */
export function usePayee(room: () => DisplayRoom | undefined): ComputedRef<string | undefined> {
  const wallet = useWalletStore();
  return computed(() => {
    const shown = room();
    const address = shown && onlyOtherIn(shown);
    return address && wallet.canPay(address) ? address : undefined;
  });
}
