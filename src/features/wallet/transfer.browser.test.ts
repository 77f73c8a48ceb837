import { createPinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { createApp, h, ref, type App } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { useUserStore } from "#entities/platform/profiles/index";
import { useWalletStore, type FeeMode, type TransferOffer } from "#entities/platform/wallet/index";
import { useToast } from "#shared/lib/page/toast";
import { DonateModal } from "./index";

const isAuthor = vi.hoisted(() => vi.fn<() => Promise<boolean>>());
vi.mock("#entities/platform/wallet/index", async (original) => ({ ...(await original<object>()), isAuthor }));

const ANNA = `PAnna${"a".repeat(29)}`;
const BORIS = `PBoris${"b".repeat(28)}`;

let app: App;
let wallet: ReturnType<typeof useWalletStore>;
const receiver = ref(ANNA);
const isShown = ref(true);
const send = vi.fn<(offer: TransferOffer) => Promise<boolean>>();
const planTransfer = vi.fn(async (to: string, delivered: number, _mode: FeeMode) => ({
  from: "PMe",
  to,
  delivered,
  fee: 234_567,
}));

beforeEach(() => {
  vi.clearAllMocks();
  [receiver.value, isShown.value] = [ANNA, true];
  app = createApp(() =>
    h(DonateModal, {
      show: isShown.value,
      receiverAddress: receiver.value,
      onClose: () => (isShown.value = false),
    }),
  );
  app.use(createPinia());
  wallet = app.runWithContext(() => useWalletStore());
  Object.assign(wallet, { balance: 5, refresh: async () => {}, planTransfer, sendTransfer: send });
  app.mount(document.body.appendChild(document.createElement("main")));
});
afterEach(() => app.unmount());

const sent = { id: "1", to: BORIS, amount: 200_000_000, wasBroadcast: true, isCancelled: false, isRefunding: false };
const amount = page.getByRole("textbox", { name: "Amount" });
const button = (name: string) => page.getByRole("button", { name });

test("no spinner flashes before the form", async () => {
  await expect.element(amount).toBeVisible();
  const countDialogs = () => document.querySelectorAll("[role=dialog]").length;
  const other = createApp(DonateModal, { show: true, receiverAddress: ANNA }).use(createPinia());
  other.mount(document.createElement("main"));
  expect(countDialogs()).toBe(1);
  await expect.poll(countDialogs).toBe(2);
  other.unmount();
});

test("an author who can't be checked is only reported while the dialog is open", async () => {
  const { message } = useToast();
  isAuthor.mockImplementation(async () => Promise.reject(new Error("no node has answered")));
  const open = () => {
    const dialog = createApp(DonateModal, { show: true, receiverAddress: ANNA, postId: "1" }).use(createPinia());
    dialog.mount(document.createElement("main"));
    return dialog;
  };
  open().unmount();
  await new Promise((resolve) => setTimeout(resolve));
  expect(message.value).toBe("");
  const dialog = open();
  await expect.poll(() => message.value).toContain("busy");
  dialog.unmount();
});

test("exactly the shown offer is sent, and only by clicking 'Send'", async () => {
  await amount.fill("1,5");
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByText("1.50234567 NUVOT")).toBeVisible();
  await userEvent.keyboard("{Enter}{Enter}");
  await expect.element(button("Send 1.5 NUVOT")).toBeEnabled();
  await expect.element(button("Send 1.5 NUVOT")).toHaveAccessibleDescription(ANNA);
  expect(send).not.toHaveBeenCalled();

  send.mockRejectedValueOnce("actions_totalAmountSmaller_amount_fee_wait").mockResolvedValueOnce(true);
  await button("Send 1.5 NUVOT").click();
  await expect.element(page.getByText("still being confirmed")).toBeVisible();
  expect(isShown.value).toBe(true);
  await button("Retry").click();
  await expect.poll(() => isShown.value).toBe(false);
  const offer = { from: "PMe", to: ANNA, delivered: 150_000_000, fee: 234_567 };
  expect(send.mock.calls.map(([sent]) => sent)).toEqual([offer, offer]);
});

test.each([
  ["actions_totalAmountSmaller_amount_fee", "5", "Not enough for the network fee"],
  ["actions_totalAmountSmaller_amount_fee", "6", "Insufficient balance"],
  ["actions_amountTooSmall", "0.000001", "too small"],
])("the error %s for the amount %s is shown at the amount", async (code, text, words) => {
  wallet.units = 500_000_000;
  planTransfer.mockRejectedValueOnce(code);
  await amount.fill(text);
  await button("Calculate fees").click();
  await expect.element(amount).toHaveAccessibleDescription(expect.stringContaining(words));
  expect(button("Retry").query()).toBeNull();
});

test("a fee is discarded when the amount changes, also if it arrives later", async () => {
  let answer = () => {};
  const late = new Promise<void>((resolve) => (answer = resolve));
  planTransfer.mockImplementationOnce(async (to, delivered) => {
    await late;
    return { from: "PMe", to, delivered, fee: 1 };
  });
  await amount.fill("1");
  await button("Calculate fees").click();
  await amount.fill("2");
  answer();
  await expect.element(button("Calculate fees")).toBeEnabled();
  await expect.element(button("Send")).toBeDisabled();
});

test("the receiver is shown with the name from the chain, not with the user's own name for them", async () => {
  app.runWithContext(useChatStore).localAliases = new Map([ANNA, BORIS].map((address) => [address, "Cara"]));
  for (const address of [ANNA, BORIS]) useUserStore().setUser(address, { address, name: address.slice(1, 5) } as never);
  await expect.element(page.getByRole("dialog")).toHaveTextContent(`Anna${ANNA}`);
  await expect.element(page.getByRole("dialog")).not.toHaveTextContent("Cara");
  wallet.openTransfer = sent;
  await expect.element(page.getByRole("status")).toHaveTextContent("to Bori.");
});

test("no other transfer is possible while the outcome of one is unknown", async () => {
  wallet.openTransfer = sent;
  await expect.element(page.getByRole("status")).toHaveTextContent("2 NUVOT");
  expect(amount.query()).toBeNull();
  const cancelTransfer = vi.spyOn(wallet, "cancelTransfer").mockResolvedValue();
  await button("Cancel the transfer").click();
  expect(cancelTransfer).toHaveBeenCalledWith(wallet.openTransfer);
  wallet.openTransfer = { ...sent, isRefunding: true };
  await expect.element(page.getByRole("status")).toHaveTextContent("has not accepted");
  wallet.openTransfer = { ...sent, isRefunding: true, isCancelled: true };
  await expect.element(page.getByRole("status")).toHaveTextContent("is being cancelled");
  expect(button("Cancel the transfer").query()).toBeNull();
  wallet.openTransfer = null;
  await expect.poll(() => isShown.value).toBe(false);
});

test("the dialog closes when the receiver changes", async () => {
  await amount.fill("1");
  receiver.value = BORIS;
  await expect.poll(() => isShown.value).toBe(false);
});
