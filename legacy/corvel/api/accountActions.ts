/** Actions of the signed-in user that concern other accounts. Each is published on the chain. */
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

/** The published record in the form that views use, or as it is. */
const viewOf = (action: Action): object => action.get();
const recordOf = (action: Action): object => action.object;

export function createAccountActions(platform: Platform) {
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
  /** Returns a function that publishes a record of this kind about an account. */
  const createPublisher =
    (Kind: AddressRecord, resultOf = viewOf) =>
    (address: string, done?: Done<object>): void => {
      const record = new Kind();
      record.address.set(address);
      publish(record, resultOf, done);
    };

  const subscribe = createPublisher(Subscribe);
  const notificationsTurnOn = createPublisher(SubscribePrivate);

  /** Asks whether the user wants notifications about the account's new posts. */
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
    unsubscribe: createPublisher(Unsubscribe),
    notificationsTurnOn,
    /** A new subscription without notifications replaces the one with them. */
    notificationsTurnOff: subscribe,
    blocking: createPublisher(Blocking, recordOf),
    unblocking: createPublisher(Unblocking, recordOf),
    subscribeWithDialog,
    miniapp(data: Partial<Miniapp>, done?: Done<object>): void {
      const { id, hash, address, name, description, tscope, tags, scope } = data;
      const record = Object.assign(new Miniapp(), { id, hash, address, name, description, tscope, tags, scope });
      publish(record, recordOf, done);
    },
    /** Pays for a post with a hash time-locked payment. */
    htls: (id: string): void => void platform.ui.wallet.send({ id, htls: true }),
  };
}
