/** What the signed-in user does about other accounts: each becomes a record on the chain. */
import type { Action } from "#entities/platform/queue/index";
import {
  Blocking,
  Miniapp,
  Subscribe,
  SubscribePrivate,
  Unblocking,
  Unsubscribe,
  type ChainRecord,
} from "#entities/platform/records/index";
import { escapeHtml } from "../../article/clean";
import { menuDialog, successCheck } from "../../toolkit/index";
import { callBack, type Done } from "../callbacks";
import type { Platform } from "../platform";

type AddressRecord = new () => Subscribe | SubscribePrivate | Unsubscribe | Blocking | Unblocking;
type Failure = Parameters<Platform["errorHandler"]>[0];

const shownOf = (action: Action): object => action.get();
const recordOf = (action: Action): object => action.object;

export function accountActions(platform: Platform) {
  const { app } = platform;

  function publish(record: ChainRecord, resultOf: (action: Action) => object, done?: Done<object>): void {
    const published = app.Actions.addActionAndSendIfCan(record).then((action) => {
      successCheck();
      return resultOf(action);
    });
    callBack(published, (result, error) => {
      if (error) console.warn("[corvel]", record.type, error);
      done?.(result, error);
    });
  }
  const about =
    (Kind: AddressRecord, resultOf = shownOf) =>
    (address: string, done?: Done<object>): void => {
      const record = new Kind();
      record.address.set(address);
      publish(record, resultOf, done);
    };

  const subscribe = about(Subscribe);
  const notificationsTurnOn = about(SubscribePrivate);

  /** With notices of the account's posts, or without. */
  function subscribeWithDialog(address: string, render?: (result: object | null) => void): void {
    const item = (key: string, follow: typeof subscribe, more?: object) => ({
      text: escapeHtml(app.localization.e(key)),
      action: (close: () => void) => {
        follow(address, (result, error) => {
          if (error) platform.errorHandler(error as Failure, true);
          render?.(result);
        });
        close();
      },
      ...more,
    });
    menuDialog({ items: [item("e13263", notificationsTurnOn, { class: "itemmain" }), item("e13264", subscribe)] });
  }

  return {
    subscribe,
    unsubscribe: about(Unsubscribe),
    notificationsTurnOn,
    /** Who follows without notices has them no longer. */
    notificationsTurnOff: subscribe,
    blocking: about(Blocking, recordOf),
    unblocking: about(Unblocking, recordOf),
    subscribeWithDialog,
    miniapp(data: Partial<Miniapp>, done?: Done<object>): void {
      const { id, hash, address, name, description, tscope, tags, scope } = data;
      const record = Object.assign(new Miniapp(), { id, hash, address, name, description, tscope, tags, scope });
      publish(record, recordOf, done);
    },
    /** Pays for a post. */
    htls: (id: string): void => void platform.ui.wallet.send({ id, htls: true }),
  };
}
