/** Notifications about received coins. */
import { clearStringXss } from "../../../lib/index";
import type { NodeTransaction } from "../../sdk/node/transactions";
import type { AppNotification } from "../../sdk/social/notifications";
import { soundIf, loadWith, onClick, type Kind, type KindContext } from "./kindContext";

/** Smaller payments cause no notification. In coins. */
const MIN_AMOUNT = 0.05;

/** Notes that the platform's own pages add to payments, with the key of their text. */
const NOTES = new Map([
  ["a:monetization", "fastmessagemonetization"],
  ["a:donate", "fastmessagedonate"],
  ["a:subscription", "fastmessagepaidsubscription"],
  ["a:reward", ""],
  ["a:a", ""],
]);

export function createTransactionKind(context: KindContext): Kind {
  const { e, isOn, platform, templates } = context;
  const { app } = platform;
  const mainAddress = () => platform.sdk.address.hvra()?.address;
  const amountOf = ({ amountall, tx }: AppNotification): number => amountall || tx!.amount!;
  const coins = (notification: AppNotification): string => platform.mp.coin(amountOf(notification));
  const isLargeEnough = (notification: AppNotification) => amountOf(notification) >= MIN_AMOUNT;
  const areCoinsShown = () => !app.nuvotdisable;

  const load = (txid: string) =>
    new Promise<NodeTransaction>((done, fail) =>
      platform.sdk.node.transactions.get.tx(txid, (found, error) => (found ? done(found) : fail(error))),
    );

  async function complete(notification: AppNotification): Promise<void> {
    const { transactions } = platform.sdk.node;
    const transaction: NodeTransaction = notification.txinfo ?? (await load(notification.txid!));
    notification.txinfo = transaction;
    const address: string = (notification.addr ||= app.user.address.value);
    const { addressFromScryptSig, getCoibaseType, getOpreturn, toUT } = transactions;
    const output = toUT(transaction, address, notification.nout);
    if (!output.amount) return;
    notification.tx = output;
    const own = transaction.vout.filter(({ scriptPubKey }) => scriptPubKey.addresses?.[0] === app.user.address.value);
    notification.amountall = own.reduce((sum, { value }) => sum + value, 0);
    const [input] = transaction.vin;
    const sender = input.address || addressFromScryptSig(input.scriptSig?.asm);
    notification.address = sender;
    notification.opmessage = getOpreturn(transaction);
    notification.cointype = getCoibaseType(transaction, mainAddress());
    if (sender) notification.user = await context.loadAuthor(sender, notification.type === "userInfo");
  }

  function caption(notification: AppNotification): string {
    const sent = e("userSent", coins(notification));
    const { opmessage } = notification;
    if (!opmessage) return sent;
    const key = NOTES.get(opmessage);
    if (key !== undefined) return key ? `${sent} ${e(key)}` : sent;
    return `${sent} ${e("e13336")} “${opmessage}”`;
  }

  return {
    electronSettings: { size: "small" },
    loadMore: loadWith(complete),

    audio: soundIf(({ address, temp, tx }) => {
      if (temp || !tx || !areCoinsShown()) return false;
      return tx.coinbase ? isOn("win") : address !== mainAddress() && isOn("transactions");
    }),

    fastMessage: (notification) => {
      const { address, cointype, time, tx, user } = notification;
      if (!tx || !areCoinsShown()) return "";
      if (cointype) {
        if (!isOn("win")) return "";
        const reason = e(`coinbaseSuccess${cointype}`, coins(notification));
        const me = app.hsdk.userInfo.getShortForm(app.user.address.value!);
        return templates.user(me, templates.transaction(notification, reason), false, e("transactionCome"), "", time);
      }
      const isOwn = address === mainAddress();
      if (isOwn || context.isBlocked(address) || !isOn("transactions") || !user?.name || !isLargeEnough(notification))
        return "";
      return templates.user(user, "", true, caption(notification), templates.transaction(notification), time);
    },

    fastMessageEvents: ({ opmessage, txid }, toast) =>
      onClick(toast, ".infomain, .extra", () => {
        const { api } = app.nav;
        const isInWindow = Boolean(app.mobileview);
        if (opmessage === "a:monetization" && app.monetization)
          api.go({
            open: true,
            href: isInWindow ? "earnings" : "userpage?id=earnings",
            inWnd: isInWindow,
            history: true,
            essenseData: {},
          });
        else api.load({ open: true, id: "transactionview", inWnd: true, essenseData: { txid, share: true } });
      }),

    fastMessageEventsFst: ({ opmessage }) => {
      if (opmessage === "a:subscription") context.play("paidsubscription");
      else if (NOTES.has(opmessage)) context.play("donatehearts");
    },

    notificationData: (notification, user) => {
      const { address, opmessage = "", tx, user: sender } = notification;
      if (!tx) return undefined;
      const amount = platform.mp.coin(tx.amount);
      if (tx.coinbase)
        return { caption: e("e13333"), text: `${e("e13334")} ${amount} ${e("e13335")} 'activity'!`, topic: "pos" };
      const isOwn = address === user?.address.value || platform.sdk.addresses.storage.addresses.includes(address ?? "");
      if (isOwn || !sender?.name || !isLargeEnough(notification)) return undefined;
      const name = templates._user(sender);
      const note = opmessage.includes("pay_") ? ` ${e("e13336")} "${clearStringXss(opmessage)}"` : "!";
      const text = `${name} sent ${amount} NUVOT to you${note}`;
      return { caption: `${e("e13333")}: ${name}`, text, topic: "transactions" };
    },
  };
}
