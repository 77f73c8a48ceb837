/**
 * The messenger's interface to the platform: node client, action queue and client SDK, with timeouts and fallbacks.
 * There is one instance for the page, since two queues would send the stored actions twice.
 */
import { prefetchWhenIdle } from "#shared/lib/loading/lazyComponent";
import { loadScript } from "#shared/lib/loading/loadScript";
import { withTimeout } from "#shared/lib/async/timeout";
import { hasCoins, isRegistered, ownerOfName } from "./accountLookups";
import { ChainHeight } from "./chainHeight";
import { legacyAppConfig, LegacyInstanceBridge } from "./legacyApp";
import { legacy, type Api } from "./legacy";
import type { PlatformProfile, RawProfile } from "./legacy";
import { chainClockOffset } from "#entities/platform/node/chainTime";
import { readNodeInfo } from "#entities/platform/node/nodeInfo";
import { askAll } from "#entities/platform/node/quorum";
import { callNodeWithFailover, configureNodes, unwrapRpcResult } from "./nodeFailover";
import { sendFirstProfile, sendProfile, type EditUserDataResult } from "./profileEdit";
import { profileRecord, typedText, type ProfileTexts } from "./profileRecord";
import { loadLegacyScripts } from "./scriptLoading";
import { LAST_LEGACY_SCRIPTS } from "./lastScriptNames";
import { mapSearchUserRecords, type SearchUserRecord } from "./userSearch";

const PROXY_CALL_TIMEOUT_MS = 15_000;

export class AppInitializer {
  readonly api = new legacy.Api!(legacyAppConfig);
  readonly actions = new legacy.Actions!(legacyAppConfig, this.api);
  readonly hsdk = new legacy.hSDK!({ actions: this.actions, api: this.api, app: legacyAppConfig });
  /** Profiles. */
  readonly people = this.hsdk.userInfo;
  private readonly height = new ChainHeight(this.api);

  constructor() {
    configureNodes(legacyAppConfig.options.listofproxies);
    this.actions.init();
  }

  async initApi(): Promise<void> {
    await this.api.initIf();
  }

  async waitForApiReady(): Promise<boolean> {
    await this.api.wait.ready("use", 1000);
    return true;
  }

  /** Resolves to the node client once a proxy has responded, or after a second. */
  async readyApi(): Promise<Api> {
    await this.initApi();
    await this.waitForApiReady();
    return this.api;
  }

  async syncNodeTime(): Promise<void> {
    const requestedAt = Date.now();
    const { time } = readNodeInfo(await this.api.rpc("getnodeinfo"));
    const known = legacyAppConfig.platform.timeDifference;
    LegacyInstanceBridge.setTimeDifference(await chainClockOffset(this.api, time, requestedAt, known));
    await this.actions.prepare();
  }

  getBlockHeight(): Promise<number> {
    return this.height.get();
  }

  /** Takes the height that one proxy reports, and returns the height to use. */
  updateBlockHeight(height: number): number {
    return this.height.update(height);
  }

  async initializeAndFetchUserData(
    address: string,
    callback?: (profile: PlatformProfile) => void,
    options?: { update?: boolean },
  ): Promise<PlatformProfile | null> {
    this.actions.addAccount(address); // synchronously, before the account can be signed out
    await this.readyApi();
    this.syncNodeTime().catch((error: unknown) => console.warn("[appInit] syncNodeTime failed:", error));
    return this.loadUserData([address], callback, options);
  }

  async loadUserData(
    addresses: string[],
    callback?: (profile: PlatformProfile) => void,
    { update = false } = {},
  ): Promise<PlatformProfile | null> {
    const [address] = addresses;
    await this.people.load(addresses, false, update);
    const profile = this.getUserData(address);
    if (profile) callback?.(profile);
    return profile;
  }

  async loadUsersInfo(addresses: string[], { update = false } = {}): Promise<void> {
    if (addresses.length) await this.people.load(addresses, true, update);
  }

  getUserData(address: string): PlatformProfile | null {
    const profile = this.people.get(address);
    return profile ? { ...profile, about: typedText(profile.about), site: typedText(profile.site) } : null;
  }

  getRawUserProfile(address: string): RawProfile | null {
    return this.people.getRawProfile(address) ?? null;
  }

  /**
   * The current profiles on the chain, without addresses that have none. Throws when they can't be loaded: a failure
   * must not look like a missing profile, or the existing one would be overwritten.
   */
  async loadUsersInfoRaw(addresses: string[]): Promise<RawProfile[]> {
    return addresses.length ? this.people.latest(addresses) : [];
  }

  /** Calls `showFirst` after each proxy's answer with the people found so far. */
  async searchUsers(query: string, showFirst?: (found: SearchUserRecord[]) => unknown): Promise<SearchUserRecord[]> {
    try {
      await this.initApi();
      const found: SearchUserRecord[] = []; // merged, since a lagging node lacks new accounts
      const take = (answer: unknown) => {
        found.push(...mapSearchUserRecords(answer));
        showFirst?.([...found]);
      };
      if ((await askAll(this.api, "searchusers", [query, "users"], null, take)).length) return found;
    } catch (error) {
      console.warn("[appInit] searchUsers via SDK failed — falling back to direct node failover:", error);
    }
    try {
      const answer = await callNodeWithFailover({ method: "searchusers", parameters: [query, "users"] });
      return mapSearchUserRecords(unwrapRpcResult(answer));
    } catch (error) {
      console.error("[appInit] searchUsers error (all paths failed):", error);
      throw error;
    }
  }

  /** The address that owns the name. Null also when no node responds. */
  checkUsernameExists(name: string): Promise<string | null> {
    return this.lookUp("checkUsernameExists", null, (api) => ownerOfName(api, name));
  }

  checkUnspents(address: string, node?: string | null): Promise<boolean> {
    return this.lookUp("checkUnspents", false, (api) => hasCoins(api, address, node));
  }

  /** Whether the node that accepted the first profile has it on the chain. */
  checkUserRegistered(address: string, node: string): Promise<boolean> {
    return this.lookUp("checkUserRegistered", false, (api) => isRegistered(api, address, node));
  }

  /** The progress of the first profile of the signed-in account in the action queue. */
  getAccountRegistrationStatus(): string {
    return this.actions.getCurrentAccount()?.getStatus() ?? "not_available";
  }

  /** Cancels profiles that are not signed yet. */
  clearPendingUserInfoAction(address: string): void {
    const queued = this.actions.getAccounts()[address]?.getActions("userInfo", ({ stage }) => stage === "queued");
    queued?.forEach((action) => action.rejectedByUser());
  }

  private async lookUp<T>(name: string, fallback: T, ask: (api: Api) => Promise<T>): Promise<T> {
    try {
      return await ask(await this.readyApi());
    } catch (error) {
      console.warn(`[appInit] ${name} error:`, error);
      return fallback;
    }
  }

  /** A proxy whose faucet can pay the coins for a registration. */
  getRegistrationProxy(excludedIds?: string[]): Promise<{ id: string } | null> {
    return this.lookUp("getRegistrationProxy", null, async (api) => {
      const { id } = await withTimeout(api.get.proxywithwallet(excludedIds), PROXY_CALL_TIMEOUT_MS, "proxywithwallet");
      return { id };
    });
  }

  /** Throws when the proxy doesn't respond, so that a network failure does not look like a wrong answer. */
  private async askProxy<T>(proxy: string, path: string, data: object, label: string): Promise<T> {
    const api = await this.readyApi();
    const answer = await withTimeout(api.fetchauth(path, data, { proxy }), PROXY_CALL_TIMEOUT_MS, label);
    return answer.data ?? answer;
  }

  getCaptcha(proxyId: string, captcha: string | null = null): Promise<{ id: string; img: string }> {
    return this.askProxy(proxyId, "captcha", { captcha }, "getCaptcha");
  }

  solveCaptcha(proxyId: string, captcha: string, text: string): Promise<{ done?: boolean }> {
    return this.askProxy(proxyId, "makecaptcha", { captcha, text, angles: null }, "solveCaptcha");
  }

  requestFreeRegistration(address: string, captcha: string, proxyId: string): Promise<unknown> {
    const data = { address, captcha, key: "registration" };
    return this.askProxy(proxyId, "free/balance", data, "requestFreeRegistration");
  }

  /** Publishes the account's first profile. Returns the key of the node that accepted it, if known. */
  async registerUserProfile(
    address: string,
    profile: ProfileTexts,
    encPublicKeys: string[],
  ): Promise<string | undefined> {
    const record = profileRecord(profile, encPublicKeys, null);
    const { transaction } = await sendFirstProfile(this.actions, address, record);
    this.people.keep(address, record.export(), transaction!);
    return legacy.txidnodestorage?.[transaction!];
  }

  async editUserData(address: string, ...profile: Parameters<typeof profileRecord>): Promise<EditUserDataResult> {
    const record = profileRecord(...profile);
    const result = await sendProfile(this.actions, address, record);
    if (result.success) this.people.keep(address, record.export(), result.action.txid);
    return result;
  }
}

let shared: AppInitializer | undefined;

/** The shared instance, if it is loaded already. */
export const loadedPlatform = (): AppInitializer | undefined => shared;

/** The shared instance. */
export async function loadPlatform(): Promise<AppInitializer> {
  await loadLegacyScripts();
  return (shared ??= new AppInitializer());
}

for (const src of LAST_LEGACY_SCRIPTS) prefetchWhenIdle(() => loadPlatform().then(() => loadScript(src)));
