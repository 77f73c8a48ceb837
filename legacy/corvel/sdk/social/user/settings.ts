/** The account's public settings. Each change publishes a record that contains all of them. */
import type { Transaction } from "#entities/platform/chain/index";
import type { Action } from "#entities/platform/queue/index";
import { runExclusive } from "#entities/platform/queue/tabLocks";
import { firstRecord } from "#entities/platform/nodeFields";
import { loadVerified } from "#entities/platform/queue/ownTransactions";
import { carries, isOfKind } from "#entities/platform/queue/verifiedTransactions";
import { Settings } from "#entities/platform/records/index";
import { readSettings } from "#entities/platform/records/settings";
import type { ErrorFirst } from "../../../callbacks";
import { nodeMethods } from "../../../../sdk/nodeMethods";
import type { Platform } from "../../../platform";

export type AccountSettings = Partial<Record<"paidsubscription" | "pin" | "monetization" | "cover", unknown>>;

/** The current settings, including a pending change. */
async function loadSettings({ app: { Actions } }: Platform, address: string): Promise<AccountSettings> {
  Actions.readOtherTabs();
  const pending = Actions.addAccount(address)
    .getActions("accSet", ({ isOnItsWay }) => isOnItsWay)
    .at(-1);
  if (pending) return JSON.parse(pending.object.serialize!());
  const isSigned = (answer: unknown, own: Transaction[]) => {
    const last = own.find((transaction) => isOfKind(transaction, "accSet"));
    return last && carries(last, String(firstRecord(answer).d ?? ""));
  };
  const request: [string, unknown[]] = [nodeMethods.accountSettings, [address]];
  return readSettings(firstRecord(await loadVerified(Actions.verifiedTransactions, address, request, isSigned)));
}

/** Changes only the given settings. Changes run one after the other, also across tabs, so that none is lost. */
export const publishSettings = (platform: Platform, address: string, given: AccountSettings): Promise<Action> =>
  runExclusive(`account settings of ${address}`, async () => {
    const { app } = platform;
    const { paidsubscription, pin, monetization, cover } = await loadSettings(platform, address);
    const record = new Settings();
    const changed = Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined));
    record.import({ d: { paidsubscription, pin, monetization, cover, ...changed } });
    await record.uploadImage(app, (error) => {
      if (error) throw "imageerror";
    });
    const sending = app.Actions.addActionAndSendIfCan(record, null, address);
    app.hsdk.clear.all("accSet", address); // the SDK then includes the pending change
    return sending;
  });

/** Changes the account's settings. If that fails, shows the error to the user. */
export const changeSettings = (platform: Platform, given: AccountSettings, done?: ErrorFirst<object>): void =>
  platform.sdk.user.accSetMy(given, (error, record) => {
    if (error) platform.errorHandler(error as Parameters<Platform["errorHandler"]>[0], true);
    done?.(error, record);
  });
