/** Payment screens. Their promises stay pending when the user closes the screen. */
import { txidnodestorage } from "#entities/platform/node/index";
import { linkScheme } from "../../lib/links";
import { globalpreloader, sitemessage } from "../../toolkit/index";
import { forCaller, type Elements } from "../../toolkit/selection";
import type { Opened, PageRequest } from "../host";
import type { Platform } from "../platform";

interface Receipt {
  /** The chat that gets a message about the payment. */
  roomid?: string;
  /**
   * Counts as true when missing. A purchase posts its receipt even if this is false.
   */
  share?: boolean;
}
interface Donation extends Receipt {
  receiver: string;
  send?: boolean;
  donatemode?: unknown;
  value?: number;
  txid?: string;
}
interface WalletRequest extends Receipt {
  /** The receiver of the coins. */
  address?: string;
  /** The id of the post that is paid for, with `htls`. */
  id?: string;
  htls?: boolean;
  [other: string]: unknown;
}
interface Paid {
  txid?: string;
}

export function createWalletScreens({ app, matrixchat, sdk }: Platform) {
  /** Sends a link to the payment to the chat. The payment doesn't wait for that. */
  function postReceipt(room: string, txid: string, node?: string): void {
    // The scheme from the app's `meta` wins over `linkScheme()`. The node part appears just for
    // donations whose transaction has an entry in `txidnodestorage`, since sending and buying pass
    // no node.
    const link = `${app.meta?.protocol ?? linkScheme()}://i?stx=${txid}${node ? `&node=${node}` : ""}`;
    matrixchat.shareInChat.url(room, link).catch((error: unknown) => console.warn("[corvel] receipt:", error));
  }

  async function donate(donation: Donation): Promise<Donation> {
    const { receiver, send = true, donatemode, share = true, roomid } = donation;
    // Both checks below throw plain strings, not Error objects, and run before the screen opens. A
    // caller has to compare the caught value itself.
    const sender = sdk.address.hvra()?.address;
    if (!sender) throw "actions_address";
    if (sender === receiver) {
      sitemessage(app.localization.e("donateself"));
      throw "donateself";
    }
    return new Promise((done) => {
      const clbk = (value: number, _action: unknown, txid?: string, extra?: { send?: boolean }) => {
        if (txid && share && roomid) postReceipt(roomid, txid, txidnodestorage[txid]);
        // Writes the result into the caller's own object and resolves with it. `send` becomes what
        // the screen reports, so it turns undefined if the screen passes no `extra`.
        done(Object.assign(donation, { value, send: extra?.send, txid }));
      };
      const essenseData = { type: "donate", sender, receiver, send, donatemode, value: 1, min: 0.5, clbk };
      app.nav.api.load({ open: true, id: "donate", inWnd: true, essenseData });
    });
  }

  const open =
    (action: "send" | "buy") =>
    (request: WalletRequest, opened?: PageRequest["clbk"], el?: Elements): Promise<Paid> =>
      new Promise((done) => {
        // Set by `clbk` below once the screen is built. `sendclbk` closes the screen through it,
        // and skips the closing if nothing is built yet.
        let component: Opened | undefined;
        const { htls, roomid, share = true } = request;
        const sendclbk = (paid: Paid): void => {
          if (paid.txid && roomid && (share || action === "buy")) postReceipt(roomid, paid.txid);
          done(paid);
          component?.container?.close?.();
        };
        const name = `hapiwallet${action}`;
        globalpreloader(true, true);
        // `Object.assign` changes the caller's request: `action` is overwritten and `sendclbk` is
        // added. With `htls` the screen gets the action "htls", but the receipt rule above still
        // goes by the outer `action`, so buying with `htls` and `share: false` posts a receipt if
        // there is a `roomid`.
        app.nav.api.load({
          open: true,
          id: "wallet",
          eid: name,
          mid: name,
          animation: false,
          ...(el ? { el: forCaller(el) } : { inWnd: true }),
          ...(action === "buy" && { history: true }),
          essenseData: Object.assign(request, { action: htls ? "htls" : action, class: "api", api: true, sendclbk }),
          clbk: (data, built) => {
            component = built;
            globalpreloader(false);
            opened?.(data, built);
          },
        });
      });

  return { donate, send: open("send"), buy: open("buy") };
}
