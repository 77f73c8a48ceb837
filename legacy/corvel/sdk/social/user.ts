/** The signed-in account: its profile, permissions, settings and statistics. */
import type { ChainRecord } from "#entities/platform/records/index";
import type { hUserInfo } from "../../../display/index";
import { formatInternalLink, linkScheme } from "../../../lib/links";
import { dialog, successCheck } from "../../../toolkit/index";
import { callBackErrorFirst, type Done, type ErrorFirst } from "../../callbacks";
import { deleteAccount, type Progress } from "./user/deletion";
import { offerReferral } from "./user/referral";
import { Reputation } from "./user/reputation";
import { publishSettings, type AccountSettings } from "./user/settings";

type Shown = Record<string, unknown>;
/** The keys of a dialog's texts. */
interface Question {
  text?: string;
  success?: string;
  cancel?: string;
}

/** Accounts with more relations load the lists separately. */
const MAX_RELATIONS = 2000;
const UNITS_PER_COIN = 100_000_000;
/** Statistics exist from these heights on. */
const FIRST_HEIGHT = 1_420_300;
const FIRST_TEST_HEIGHT = 302_900;

const page = globalThis as { _OpenApi?: boolean; testhalvora?: boolean };

export class OwnAccount extends Reputation {
  storage = {};
  #lastSetting: Promise<unknown> = Promise.resolve();

  forget = (): void => void (this.storage = {});

  #address = (): string => this.platform.app.user.address.value ?? "";

  // ---- the profile ----

  me = (): hUserInfo | undefined => this.platform.app.hsdk.userInfo.getmy();

  get = async (done?: Done<hUserInfo>, isUpdate?: boolean): Promise<void> => {
    await this.platform.sdk.users.getone(this.#address(), undefined, true, isUpdate);
    const profile = this.platform.app.hsdk.userInfo.getmyoriginal();
    if (!profile) return done?.(null);
    const { subscribers_count, subscribes_count, blockings_count } = profile;
    if (subscribers_count + subscribes_count + blockings_count < MAX_RELATIONS) return this.getfullfb(done, isUpdate);
    await profile.loadRelations(["subscribes", "blocking"], (address, relation) =>
      this.loadRelation(address, relation, isUpdate),
    );
    if (!profile.subscribes_loaded || !profile.blocking_loaded) return this.getfullfb(done, isUpdate);
    done?.(profile);
  };
  meUpdate = (done?: Done<hUserInfo>): Promise<void> => this.get(done, true);

  getfullfb = async (done?: Done<hUserInfo>, isUpdate?: boolean): Promise<void> => {
    await this.platform.sdk.users.getone(this.#address(), undefined, false, isUpdate);
    done?.(this.me() ?? null);
  };

  loadRelation = async (address: string, relation: string, isReload?: boolean): Promise<any[]> => {
    const { subscribes, subscribers, blocking } = this.platform.app.hsdk;
    const lists = new Map(Object.entries({ subscribes, subscribers, blocking }));
    return (await lists.get(relation)?.load(address, isReload)) ?? [];
  };

  type = (address: string): "dev" | "real" | "moderator" | "shark" | "" => {
    const { app, real } = this.platform;
    const profile = app.hsdk.userInfo.get(address);
    if (profile?.dev) return "dev";
    if (profile && real[address]) return "real";
    const { badges = [] } = app.hsdk.userState.get(address) ?? app.hsdk.userInfo.getRawProfile(address) ?? {};
    return (["moderator", "shark"] as const).find((badge) => badges.includes(badge)) ?? "";
  };
  isjury = (address = this.#address()): boolean => this.type(address) === "moderator";

  checkMonetizationOpportunity = (address?: string | null): boolean =>
    this.platform.sdk.users.checkMonetizationOpportunity(address);

  // ---- actions that need an account ----

  /** Guests have to register first. With `question`, they are asked whether they want to. */
  stateAction = (action: () => void, question?: Question): void => {
    const { app } = this.platform;
    const { e } = app.localization;
    const success = () => {
      if (!this.myaccauntdeleted()) action();
    };
    const register = () =>
      app.nav.api.load({ open: true, id: "registration", inWnd: true, essenseData: { successHref: "_this", success } });
    app.user.isState((isSignedIn) => {
      if (isSignedIn) return action();
      if (page._OpenApi) return this.#openSite();
      if (!question) return register();
      dialog({
        class: "zindex accepting accepting2",
        html: e(question.text ?? "stateactionDefault"),
        btn1text: e(question.success ?? "rcontinue"),
        btn2text: e(question.cancel ?? "dcancel"),
        success: register,
      });
    });
  };

  /** Registration is not possible within a foreign page, so this opens the platform's own site. */
  #openSite(): void {
    const { ref } = this.platform.app;
    const query = new URLSearchParams({ openapi: "true", ...(ref && { ref }) });
    open(formatInternalLink(`${linkScheme()}://post?${query}`), "_blank", "noopener");
  }

  reputationBlockedRedirect = (address: string): true | undefined => {
    if (!this.reputationBlocked(address)) return undefined;
    const isOwn = address === this.#address();
    const { api } = this.platform.app.nav;
    api.load({ open: true, href: isOwn ? "userpage" : "page404", history: isOwn, replaceState: true });
    return true;
  };

  // ---- records ----

  accSet = (record: ChainRecord, done?: ErrorFirst<Shown>): void => {
    const published = this.platform.app.Actions.addActionAndSendIfCan(record).then((action) => {
      successCheck();
      return action.get();
    });
    callBackErrorFirst(published, done);
  };

  accSetMy = (settings: AccountSettings, done?: ErrorFirst<Shown>): void => {
    const address = this.#address();
    const publish = async () => {
      if (!address) throw "actions_address";
      return (await publishSettings(this.platform, address, settings)).get();
    };
    const published = this.#lastSetting.then(publish);
    this.#lastSetting = published.catch(() => {});
    callBackErrorFirst(published, done);
  };

  subscribeRef = (done?: () => void): void => {
    const address = this.#address();
    if (address) offerReferral(this.platform, address).catch((error) => console.warn("[corvel] referral:", error));
    done?.();
  };

  // ---- statistics ----

  /** Amounts are in coins. */
  getaccountearning = async (address: string): Promise<Record<string, number>> => {
    const { api, hsdk } = this.platform.app;
    const ask = () => api.rpc("getaccountearning", [address, 0, 1_627_534]);
    const [earned = {}] = [await hsdk.monetization.request(ask, address)].flat();
    const amounts = Object.entries(earned ?? {}).filter(([name]) => name !== "address");
    return Object.fromEntries(amounts.map(([name, units]) => [name, Number(units) / UNITS_PER_COIN]));
  };

  statistic = async (address: string, depth: number): Promise<object | undefined> => {
    const answer: unknown = await this.platform.app.api.rpc("getuserstatistic", [[address], 0, depth]).catch(() => []);
    return ([answer].flat() as { address?: string }[]).find((entry) => entry?.address === address);
  };

  mystatisticnov = async (): Promise<object | undefined> => {
    const height = await this.platform.sdk.node.get.height().catch(() => 0);
    const first = page.testhalvora ? FIRST_TEST_HEIGHT : FIRST_HEIGHT;
    return height ? this.statistic(this.#address(), height - first) : undefined;
  };

  // ---- deletion ----

  deletedaccount = (address: string): "deleted" | undefined =>
    this.platform.app.hsdk.userInfo.get(address)?.deleted ? "deleted" : undefined;
  myaccauntdeleted = (): "deleted" | null | undefined => {
    const address = this.#address();
    return address ? this.deletedaccount(address) : null;
  };

  /** `progress` is called with each stage, and without one at the end. */
  deleteaccount = (progress: Progress = () => {}): Promise<void> => deleteAccount(this.platform, progress);
}
