/** Coins have arrived. */
import { clearStringXss } from "../../../lib/index";
import type { NodeTransaction } from "../../sdk/node/transactions";
import type { Notice } from "../../sdk/social/notifications";
import { audio, loading, onClick, type Kind, type KindHelp } from "./kind";

/** In coins: smaller payments are not told of. */
const WORTH_TELLING = 0.05;

/** Notes of payments that the platform's own pages make, with the key of their text. */
const NOTES = new Map([
  ["a:monetization", "fastmessagemonetization"],
  ["a:donate", "fastmessagedonate"],
  ["a:subscription", "fastmessagepaidsubscription"],
  ["a:reward", ""],
  ["a:a", ""],
]);

export function transactionKind(help: KindHelp): Kind {
  const { e, isOn, platform, templates } = help;
  const { app } = platform;
  const mainAddress = () => platform.sdk.address.hvra()?.address;
  const paid = ({ amountall, tx }: Notice): number => amountall || tx!.amount!;
  const coins = (notice: Notice): string => platform.mp.coin(paid(notice));
  const isWorthTelling = (notice: Notice) => paid(notice) >= WORTH_TELLING;
  const areCoinsShown = () => !app.nuvotdisable;

  const load = (txid: string) =>
    new Promise<NodeTransaction>((done, fail) =>
      platform.sdk.node.transactions.get.tx(txid, (found, error) => (found ? done(found) : fail(error))),
    );

  async function complete(notice: Notice): Promise<void> {
    const { transactions } = platform.sdk.node;
    const transaction: NodeTransaction = notice.txinfo ?? (await load(notice.txid!));
    notice.txinfo = transaction;
    const address: string = (notice.addr ||= app.user.address.value);
    const { addressFromScryptSig, getCoibaseType, getOpreturn, toUT } = transactions;
    const output = toUT(transaction, address, notice.nout);
    if (!output.amount) return;
    notice.tx = output;
    const own = transaction.vout.filter(({ scriptPubKey }) => scriptPubKey.addresses?.[0] === app.user.address.value);
    notice.amountall = own.reduce((sum, { value }) => sum + value, 0);
    const [input] = transaction.vin;
    const sender = input.address || addressFromScryptSig(input.scriptSig?.asm);
    notice.address = sender;
    notice.opmessage = getOpreturn(transaction);
    notice.cointype = getCoibaseType(transaction, mainAddress());
    if (sender) notice.user = await help.loadAuthor(sender, notice.type === "userInfo");
  }

  function caption(notice: Notice): string {
    const sent = e("userSent", coins(notice));
    const { opmessage } = notice;
    if (!opmessage) return sent;
    const key = NOTES.get(opmessage);
    if (key !== undefined) return key ? `${sent} ${e(key)}` : sent;
    return `${sent} ${e("e13336")} “${opmessage}”`;
  }

  return {
    electronSettings: { size: "small" },
    loadMore: loading(complete),

    audio: audio(({ address, temp, tx }) => {
      if (temp || !tx || !areCoinsShown()) return false;
      return tx.coinbase ? isOn("win") : address !== mainAddress() && isOn("transactions");
    }),

    fastMessage: (notice) => {
      const { address, cointype, time, tx, user } = notice;
      if (!tx || !areCoinsShown()) return "";
      if (cointype) {
        if (!isOn("win")) return "";
        const reason = e(`coinbaseSuccess${cointype}`, coins(notice));
        const me = app.hsdk.userInfo.getShortForm(app.user.address.value!);
        return templates.user(me, templates.transaction(notice, reason), false, e("transactionCome"), "", time);
      }
      const isOwn = address === mainAddress();
      if (isOwn || help.isBlocked(address) || !isOn("transactions") || !user?.name || !isWorthTelling(notice))
        return "";
      return templates.user(user, "", true, caption(notice), templates.transaction(notice), time);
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
      if (opmessage === "a:subscription") help.play("paidsubscription");
      else if (NOTES.has(opmessage)) help.play("donatehearts");
    },

    notificationData: (notice, user) => {
      const { address, opmessage = "", tx, user: sender } = notice;
      if (!tx) return undefined;
      const amount = platform.mp.coin(tx.amount);
      if (tx.coinbase)
        return { caption: e("e13333"), text: `${e("e13334")} ${amount} ${e("e13335")} 'activity'!`, topic: "pos" };
      const isOwn = address === user?.address.value || platform.sdk.addresses.storage.addresses.includes(address ?? "");
      if (isOwn || !sender?.name || !isWorthTelling(notice)) return undefined;
      const name = templates._user(sender);
      const note = opmessage.includes("pay_") ? ` ${e("e13336")} "${clearStringXss(opmessage)}"` : "!";
      const text = `${name} sent ${amount} NUVOT to you${note}`;
      return { caption: `${e("e13333")}: ${name}`, text, topic: "transactions" };
    },
  };
}
