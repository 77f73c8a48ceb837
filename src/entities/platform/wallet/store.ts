import { useDocumentVisibility } from "@vueuse/core";
import { defineStore } from "pinia";
import { computed, ref, shallowRef, watch } from "vue";
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";
import { onNetworkChange } from "#shared/lib/page/connectivity";
import { Timers } from "#shared/lib/async/timers";
import { onAccountChange } from "#entities/platform/accountChange";
import { loadPlatform } from "#entities/platform/appInitializer";
import { legacyAppConfig } from "#entities/platform/instance";
import type { Actions, TransferCard } from "#entities/platform/legacy";
import { toUnits } from "./amounts";
import * as transfers from "./transfers";

/** Nodes list new coins a little after they have told of them. */
const REFRESH_DELAY_MS = 8000;

/** The signed-in account's coins. The queue of chain actions knows them, with all that it has on its way. */
export const useWalletStore = defineStore("wallet", () => {
  const address = ref(legacyAppConfig.user.address.value);
  const timers = new Timers();
  const queue = shallowRef<Actions | null>(null);
  /** Coins, with the change that is on its way; null until a node has told. */
  const balance = ref<number | null>(null);
  /** What a transfer can try to spend: also coins that only one node lists. */
  const units = ref<number | null>(null);
  const status = ref<"idle" | "loading" | "ready" | "error">("idle");
  const error = ref<string | null>(null);
  /** Until it is known whether this one went out, there must be no other. */
  const openTransfer = shallowRef<transfers.OpenTransfer | null>(null);
  /** Turned out later not to have gone out; until its sender knows that. */
  const failedTransfer = shallowRef<transfers.FailedTransfer | null>(null);
  /** Went out, while the receivers don't know of them yet. */
  const unannouncedTransfers = shallowRef<transfers.SentTransfer[]>([]);

  const isAvailable = computed(() => Boolean(address.value && queue.value));
  /** Whether coins can go to an address: that of somebody else, on the same network. */
  const canPay = (to: string) =>
    isAvailable.value && CHAIN_ADDRESS_PATTERN.test(to) && to !== address.value && to[0] === address.value![0];

  function readQueue(): void {
    const account = queue.value?.getAccounts()[address.value ?? ""];
    if (!account) return;
    if (account.unspents.updated) {
      const { total } = account.shownBalance();
      if (!total && balance.value) refreshSoon(); // proxies may list no coins for a moment
      balance.value = total;
      units.value = toUnits(account.actualBalance().total);
    }
    openTransfer.value = transfers.openTransfer(queue.value!, account.address);
    const unsent = transfers.failedTransfer(queue.value!, account.address);
    if (unsent?.id !== failedTransfer.value?.id) failedTransfer.value = unsent;
    unannouncedTransfers.value = transfers.unannouncedTransfers(queue.value!, account.address);
  }

  async function openQueue(): Promise<Actions> {
    const platform = await loadPlatform();
    await platform.readyApi();
    if (queue.value !== platform.actions) {
      queue.value = platform.actions;
      queue.value.on("change", ({ account }) => account.address === address.value && readQueue());
    }
    readQueue();
    return queue.value;
  }

  /** The queue, if the account is still the same after the wait for it. */
  async function queueOf(account: string): Promise<Actions> {
    const opened = await openQueue();
    if (account !== address.value) throw new Error("another account is active now");
    return opened;
  }

  /** Asks a node. A failure leaves the last balance. */
  async function refresh(): Promise<void> {
    const account = address.value;
    if (!account) return;
    status.value = "loading";
    error.value = null;
    try {
      const outputs = await (await queueOf(account)).addAccount(account).loadUnspents();
      if (account !== address.value) return;
      if (!outputs) throw new Error("no node has answered");
      readQueue();
      status.value = "ready";
    } catch (failure) {
      if (account !== address.value) return;
      status.value = "error";
      error.value = failure instanceof Error ? failure.message : String(failure);
    }
  }

  /** After news of the chain, of which several may come at once. The balance stays in sight meanwhile. */
  function refreshSoon(): void {
    if (!timers.isRunning("refresh")) timers.start("refresh", REFRESH_DELAY_MS, refreshIfSeen);
  }

  const visibility = useDocumentVisibility();
  /** While the page is hidden the coins are not asked for: there are blocks every minute, and some people pay for each megabyte. */
  function refreshIfSeen(): void {
    const account = address.value;
    if (!account || visibility.value === "hidden") return;
    queueOf(account)
      .then((opened) => opened.addAccount(account).loadUnspents())
      .catch((failure: unknown) => console.warn("[wallet] balance not refreshed:", failure));
  }
  watch(visibility, refreshIfSeen); // a device that has slept has heard of no news

  function reset(): void {
    timers.clearAll();
    balance.value = units.value = error.value = openTransfer.value = failedTransfer.value = null;
    unannouncedTransfers.value = [];
    status.value = "idle";
  }

  onAccountChange((next) => {
    address.value = next;
    reset();
    void refresh();
  });
  void refresh();
  onNetworkChange(({ connected }) => void (connected && status.value === "error" && refresh()));

  async function planTransfer(to: string, units: number, feeMode: transfers.FeeMode) {
    const from = address.value!;
    return transfers.planTransfer(await queueOf(from), { from, to }, units, feeMode);
  }

  /** True when the coins are on their way, false when that isn't known yet. Throws the reason why they are not. */
  async function sendTransfer(offer: transfers.TransferOffer, card: TransferCard): Promise<boolean> {
    return transfers.sendTransfer(await queueOf(offer.from), offer, card);
  }

  /** Its coins come back, unless it arrives before. */
  async function cancelTransfer({ id }: transfers.Transfer): Promise<void> {
    await queue.value?.cancelAction(address.value!, id);
  }

  return {
    isAvailable,
    canPay,
    balance,
    units,
    status,
    error,
    refresh,
    refreshSoon,
    openTransfer,
    failedTransfer,
    unannouncedTransfers,
    planTransfer,
    sendTransfer,
    cancelTransfer,
  };
});
