/** What the account sets for its readers: a record on the chain that always holds all of it. */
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

/** The newest ones, also when no block has them yet. */
async function newest({ app: { Actions } }: Platform, address: string): Promise<AccountSettings> {
  Actions.readOtherTabs();
  const waiting = Actions.addAccount(address)
    .getActions("accSet", ({ isOnItsWay }) => isOnItsWay)
    .at(-1);
  if (waiting) return JSON.parse(waiting.object.serialize!());
  const isSigned = (answer: unknown, own: Transaction[]) => {
    const last = own.find((made) => isOfKind(made, "accSet"));
    return last && carries(last, String(firstRecord(answer).d ?? ""));
  };
  const question: [string, unknown[]] = [nodeMethods.accountSettings, [address]];
  return readSettings(firstRecord(await loadVerified(Actions.verifiedTransactions, address, question, isSigned)));
}

/** Changes what is given and keeps the rest. Each change goes on from the one before, also from another tab's. */
export const publishSettings = (platform: Platform, address: string, given: AccountSettings): Promise<Action> =>
  runExclusive(`account settings of ${address}`, async () => {
    const { app } = platform;
    const { paidsubscription, pin, monetization, cover } = await newest(platform, address);
    const record = new Settings();
    const changed = Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined));
    record.import({ d: { paidsubscription, pin, monetization, cover, ...changed } });
    await record.uploadImage(app, (error) => {
      if (error) throw "imageerror";
    });
    const sending = app.Actions.addActionAndSendIfCan(record, null, address);
    app.hsdk.clear.all("accSet", address); // until a node tells them, those on their way count
    return sending;
  });

/** The same for pages: they tell the user why it failed. */
export const changeSettings = (platform: Platform, given: AccountSettings, done?: ErrorFirst<object>): void =>
  platform.sdk.user.accSetMy(given, (error, record) => {
    if (error) platform.errorHandler(error as Parameters<Platform["errorHandler"]>[0], true);
    done?.(error, record);
  });
