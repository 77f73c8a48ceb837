import { useDocumentVisibility } from "@vueuse/core";
import { defineStore } from "pinia";
import { computed, ref, shallowRef, watch } from "vue";
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";
import { onNetworkChange } from "#shared/lib/page/connectivity";
import { Timers } from "#shared/lib/async/timers";
import { onAccountChange } from "#entities/platform/accountChange";
import { loadPlatform } from "#entities/platform/appInitializer";
import { legacyAppConfig } from "#entities/platform/legacyApp";
import type { Actions, TransferMessage } from "#entities/platform/legacy";
import { toUnits } from "./amounts";
import * as transfers from "./transfers";

/** Nodes list new outputs only some time after they have sent the notification. */
const REFRESH_DELAY_MS = 8000;

/** The signed-in account's balance and transfers, as the action queue has them. */
export const useWalletStore = defineStore("wallet", () => {
  const address = ref(legacyAppConfig.user.address.value);
  const timers = new Timers();
  const queue = shallowRef<Actions | null>(null);
  /** In coins, with the change that is not mined yet. Null until a node has responded. */
  const balance = ref<number | null>(null);
  /** What a transfer may try to spend, including outputs that only one node lists. */
  const units = ref<number | null>(null);
  const status = ref<"idle" | "loading" | "ready" | "error">("idle");
  const error = ref<string | null>(null);
  /** A transfer that may or may not be mined. There must be no other one until that is known. */
  const openTransfer = shallowRef<transfers.OpenTransfer | null>(null);
  /** A transfer that failed after it was shown as sent or pending. Reset once the user has been informed. */
  const failedTransfer = shallowRef<transfers.FailedTransfer | null>(null);
  /** Transfers that are sent, but whose receivers have no chat message about them yet. */
  const unannouncedTransfers = shallowRef<transfers.SentTransfer[]>([]);

  const isAvailable = computed(() => Boolean(address.value && queue.value));
  /** Whether coins can be sent to the address: it has to be another one on the same network. */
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
    const failed = transfers.failedTransfer(queue.value!, account.address);
    if (failed?.id !== failedTransfer.value?.id) failedTransfer.value = failed;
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

  /** Throws when another account has become active in the meantime. */
  async function queueOf(account: string): Promise<Actions> {
    const opened = await openQueue();
    if (account !== address.value) throw new Error("another account is active now");
    return opened;
  }

  /** Loads the balance. If that fails, the last one stays. */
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

  /** Loads the balance after a notification of the chain. Several at once cause one request. */
  function refreshSoon(): void {
    if (!timers.isRunning("refresh")) timers.start("refresh", REFRESH_DELAY_MS, refreshIfVisible);
  }

  const visibility = useDocumentVisibility();
  /** Loads the balance, unless the page is hidden: there is a block every minute, and mobile data may be expensive. */
  function refreshIfVisible(): void {
    const account = address.value;
    if (!account || visibility.value === "hidden") return;
    queueOf(account)
      .then((opened) => opened.addAccount(account).loadUnspents())
      .catch((failure: unknown) => console.warn("[wallet] balance not refreshed:", failure));
  }
  watch(visibility, refreshIfVisible); // a device that slept has missed the notifications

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

  /** Returns true once a node has the transfer, and false while that is unknown. Throws the reason when it fails. */
  async function sendTransfer(offer: transfers.TransferOffer, message: TransferMessage): Promise<boolean> {
    return transfers.sendTransfer(await queueOf(offer.from), offer, message);
  }

  /** The refund is sent at once, but the transfer may still be mined first. */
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
