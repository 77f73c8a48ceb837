/**
 * The messenger's door to the platform's proxies and nodes. It wraps the older client's node client, action queue and
 * client SDK, adds time limits and fallbacks, and shares one of each across the page: two queues would send the stored
 * chain actions twice.
 */
import { withTimeout } from "#shared/lib/timeout";
import { fetchProfileFeed, fetchSubscribedChannels, type ProfileFeedOptions } from "./channelCalls";
import { extractErrorCode } from "./errorCode";
import { legacyAppConfig, LegacyInstanceBridge } from "./instance";
import { legacy, type ActionQueue, type ChainAction, type ClientSdk, type NodeClient } from "./legacy";
import type { PlatformProfile, RawProfile, UserInfoRecord } from "./legacy";
import { callNodeWithFailover, configureNodes, unwrapRpcResult } from "./nodeFailover";
import { ProfileBroadcasts } from "./profileBroadcasts";
import { mapSearchUserRecords, type SearchUserRecord } from "./userSearch";

const PROXY_CALL_TIMEOUT_MS = 15_000;
const PROFILE_BROADCAST_TIMEOUT_MS = 45_000;
const PROFILE_EDIT_TIMEOUT_MS = 30_000;
/** The client's own time-out, and nodes that are busy. */
const BUSY_CODES = [2000, 408, 429, -28, -1];

export interface ProfileFields {
  name?: string;
  language?: string;
  about?: string;
  site?: string;
  image?: string;
  addresses?: unknown;
  ref?: unknown;
  keys?: string[] | null;
}

export type EditUserDataResult =
  | { success: true; action: ChainAction }
  | { success: false; reason: "network" | "timeout" | "rejected"; error: string };

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

export class AppInitializer {
  static readonly BLOCK_HEIGHT_COOLDOWN_MS = 45_000;

  readonly actions: ActionQueue | null = null;
  readonly api: NodeClient | null = null;
  readonly hsdk: ClientSdk | null = null;

  private blockHeightInFlight: Promise<number> | null = null;
  private blockHeightCooldownUntil = 0;
  private blockHeightLastResult = 0;
  private readonly broadcasts: ProfileBroadcasts | null = null;

  constructor(halvoraInstance: typeof legacyAppConfig) {
    configureNodes(halvoraInstance.options.listofproxies);
    const { Api, Actions, hSDK } = legacy;
    if (!Api || !Actions || !hSDK) {
      console.warn("[AppInitializer] Platform globals not available — running in standalone mode");
      return;
    }
    this.api = new Api(halvoraInstance);
    this.actions = new Actions(halvoraInstance, this.api);
    this.actions.init();
    this.hsdk = new hSDK({ actions: this.actions, api: this.api, app: halvoraInstance });
    this.broadcasts = new ProfileBroadcasts(this.actions);
  }

  // ---- the node client ----

  async initApi(): Promise<void> {
    await this.api?.initIf();
  }

  async waitForApiReady(): Promise<boolean> {
    if (!this.api) return false;
    await this.api.wait.ready("use", 1000);
    return true;
  }

  getRawApi(): NodeClient | null {
    return this.api;
  }

  private async readyApi(): Promise<NodeClient> {
    if (!this.api) throw new Error("node client not available");
    await this.initApi();
    await this.waitForApiReady();
    return this.api;
  }

  // ---- chain time and height ----

  async syncNodeTime(): Promise<void> {
    if (!this.api || !this.actions) return;
    const { time } = await this.api.rpc<{ time: number }>("getnodeinfo");
    LegacyInstanceBridge.setTimeDifference(time - Math.floor(Date.now() / 1000));
    await this.actions.prepare();
  }

  /** The chain's height; the last known one (or 0) while nodes are not asked again after a failure. */
  getBlockHeight(): Promise<number> {
    if (this.blockHeightInFlight) return this.blockHeightInFlight;
    if (Date.now() < this.blockHeightCooldownUntil) return Promise.resolve(this.blockHeightLastResult);
    this.blockHeightInFlight = this.fetchBlockHeight().finally(() => (this.blockHeightInFlight = null));
    return this.blockHeightInFlight;
  }

  private async fetchBlockHeight(): Promise<number> {
    const height = (await this.heightFromClient()) || (await this.heightFromNodes());
    if (height > 0) this.blockHeightLastResult = height;
    this.blockHeightCooldownUntil = height > 0 ? 0 : Date.now() + AppInitializer.BLOCK_HEIGHT_COOLDOWN_MS;
    return height;
  }

  private async heightFromClient(): Promise<number> {
    if (!this.api) return 0;
    try {
      const height = heightOf(await this.api.rpc("getnodeinfo"));
      if (!height) console.warn("[appInit] getBlockHeight via SDK returned 0 — falling back to direct node failover");
      return height;
    } catch (error) {
      console.warn("[appInit] getBlockHeight via SDK failed — falling back to direct node failover:", error);
      return 0;
    }
  }

  private async heightFromNodes(): Promise<number> {
    try {
      return heightOf(unwrapRpcResult(await callNodeWithFailover({ method: "getnodeinfo" })));
    } catch (error) {
      console.warn("[appInit] getBlockHeight error (all nodes failed):", error);
      return 0;
    }
  }

  // ---- profiles ----

  async initializeAndFetchUserData(
    address: string,
    callback?: (profile: PlatformProfile) => void,
    options?: { update?: boolean },
  ): Promise<PlatformProfile | null> {
    if (!this.actions) return null;
    this.actions.addAccount(address); // at once: after a wait the account may have been signed out
    await this.readyApi();
    this.syncNodeTime().catch((error: unknown) => console.warn("[appInit] syncNodeTime failed:", error));
    return this.loadUserData([address], callback, options);
  }

  async loadUserData(
    addresses: string[],
    callback?: (profile: PlatformProfile) => void,
    { update = false } = {},
  ): Promise<PlatformProfile | null> {
    if (!this.hsdk) return null;
    await this.hsdk.userInfo.load(addresses, false, update);
    const profile = this.getUserData(addresses[0]);
    if (profile) callback?.(profile);
    return profile;
  }

  async loadUsersInfo(addresses: string[], { update = false } = {}): Promise<void> {
    if (this.hsdk && addresses.length) await this.hsdk.userInfo.load(addresses, true, update);
  }

  async loadUsersBatch(addresses: string[]): Promise<void> {
    await this.hsdk?.userInfo.load(addresses);
  }

  getUserData(address: string): PlatformProfile | null {
    return this.hsdk?.userInfo.get(address) ?? null;
  }

  getRawUserProfile(address: string): RawProfile | null {
    return this.hsdk?.userInfo.getRawProfile?.(address) ?? null;
  }

  /**
   * The profiles as the chain has them now; an address without a profile gives none. Throws when they could not be
   * read: "no profile" must never be concluded from a failure, or a published profile would be written over.
   */
  async loadUsersInfoRaw(addresses: string[]): Promise<RawProfile[]> {
    if (!addresses.length) return [];
    if (!this.hsdk) throw new Error("client SDK not available");
    await this.loadUsersInfo(addresses, { update: true });
    return addresses.map((address) => this.getRawUserProfile(address)).filter((profile) => profile !== null);
  }

  async searchUsers(query: string): Promise<SearchUserRecord[]> {
    if (this.api) {
      try {
        await this.initApi();
        return mapSearchUserRecords(await this.api.rpc("searchusers", [query, "users"]));
      } catch (error) {
        console.warn("[appInit] searchUsers via SDK failed — falling back to direct node failover:", error);
      }
    }
    try {
      const answer = await callNodeWithFailover({ method: "searchusers", parameters: [query, "users"] });
      return mapSearchUserRecords(unwrapRpcResult(answer));
    } catch (error) {
      console.error("[appInit] searchUsers error (all paths failed):", error);
      throw error;
    }
  }

  // ---- what the chain knows of an account ----

  async checkUsernameExists(name: string): Promise<string | null> {
    try {
      const api = await this.readyApi();
      const owners = await api.rpc<{ address?: string }[]>("getuseraddress", [name]);
      return (Array.isArray(owners) && owners[0]?.address) || null;
    } catch (error) {
      console.warn("[appInit] checkUsernameExists error:", error);
      return null;
    }
  }

  /** Whether the chain has the account's profile; `pinnedNode` asks the node that accepted it. */
  async checkUserRegistered(address: string, pinnedNode?: string | null): Promise<boolean> {
    if (!this.api) return false;
    try {
      await this.initApi();
      const state = await this.api.rpc<unknown>("getuserstate", [address], pinned(pinnedNode));
      const first = (Array.isArray(state) ? state[0] : state) as { address?: string } | undefined;
      return Boolean(first?.address);
    } catch (error) {
      console.warn("[appInit] checkUserRegistered error:", error);
      return false;
    }
  }

  /** Whether the account has coins to act with. A node that reported a transaction is asked first. */
  async checkUnspents(address: string, pinnedNode?: string | null): Promise<boolean> {
    if (!this.api) return false;
    const parameters = [[address], 1, 9_999_999];
    const hasOutputs = async (options?: { rpc: { fnode: string } }) => {
      const outputs = await this.api!.rpc<unknown>("txunspent", parameters, options);
      return Array.isArray(outputs) && outputs.length > 0;
    };
    try {
      await this.readyApi();
      if (pinnedNode) {
        try {
          const label = "checkUnspents(pinned)";
          if (await withTimeout(hasOutputs(pinned(pinnedNode)), PROXY_CALL_TIMEOUT_MS, label)) return true;
        } catch (error) {
          console.warn("[appInit] checkUnspents: pinned-node check failed, falling back to failover:", error);
        }
      }
      return await hasOutputs();
    } catch (error) {
      console.warn("[appInit] checkUnspents error:", error);
      return false;
    }
  }

  getAccountRegistrationStatus(): string {
    return this.actions?.getCurrentAccount()?.getStatus() ?? "not_available";
  }

  // ---- registration ----

  async getRegistrationProxy(): Promise<{ id: string } | null> {
    try {
      const api = await this.readyApi();
      const { id } = await withTimeout(api.get.proxywithwallet(), PROXY_CALL_TIMEOUT_MS, "proxywithwallet");
      return { id };
    } catch (error) {
      console.warn("[appInit] getRegistrationProxy error:", error);
      return null;
    }
  }

  /** Throws when the proxy could not be asked, so that a lost network does not read as a wrong answer. */
  async getCaptcha(proxyId: string, captchaId: string | null = null): Promise<{ id: string; img: string }> {
    return this.askProxy(proxyId, "captcha", { captcha: captchaId }, "getCaptcha");
  }

  async solveCaptcha(proxyId: string, captchaId: string, text: string): Promise<{ done?: boolean }> {
    return this.askProxy(proxyId, "makecaptcha", { captcha: captchaId, text, angles: null }, "solveCaptcha");
  }

  async requestFreeRegistration(address: string, captchaId: string, proxyId: string): Promise<unknown> {
    const data = { address, captcha: captchaId, key: "registration" };
    return this.askProxy(proxyId, "free/balance", data, "requestFreeRegistration");
  }

  private async askProxy<T>(proxy: string, path: string, data: object, label: string): Promise<T> {
    const api = await this.readyApi(); // after a reload it does not know its proxies yet
    const answer = await withTimeout(api.fetchauth<T>(path, data, { proxy }), PROXY_CALL_TIMEOUT_MS, label);
    return (answer as { data?: T }).data ?? answer;
  }

  /** Publishes the account's first profile, or its encryption keys, and tells which node took it. */
  async registerUserProfile(
    address: string,
    profile: ProfileFields,
    encPublicKeys: string[] | null,
    image?: string,
  ): Promise<{ action: ChainAction | null; registrationNode: string | null }> {
    if (!this.broadcasts) return { action: null, registrationNode: null };
    const record = profileRecord({ ...profile, image: image ?? profile.image, keys: encPublicKeys });
    const sending = this.broadcasts.broadcast(address, record);
    const action = await withTimeout(sending, PROFILE_BROADCAST_TIMEOUT_MS, "registerUserProfile");
    return { action, registrationNode: this.extractNodeFromAction(action) };
  }

  clearPendingUserInfoAction(address: string): void {
    this.broadcasts?.forget(address);
  }

  extractNodeFromAction(action: ChainAction | null): string | null {
    return (action?.transaction && legacy.txidnodestorage?.[action.transaction]) || null;
  }

  async editUserData({ address, userData }: { address: string; userData: ProfileFields }): Promise<EditUserDataResult> {
    const { actions } = this;
    if (!actions) return { success: false, reason: "network", error: "Actions not available" };
    const send = async () => {
      const account = actions.addAccount(address);
      await account.loadUnspents();
      if (account.actualBalance().total <= 0) throw new Error("rejected: no coins"); // it would wait in the queue for ever
      return actions.addActionAndSendIfCan(profileRecord(userData), null, address);
    };
    try {
      return { success: true, action: await withTimeout(send(), PROFILE_EDIT_TIMEOUT_MS, "editUserData") };
    } catch (error) {
      console.warn("[appInit] editUserData failed:", error);
      const text = messageOf(error);
      const code = extractErrorCode(error);
      const rejected = /rejected|invalid|code\s*1\d/i.test(text) || (code !== null && !BUSY_CODES.includes(code));
      return {
        success: false,
        reason: text.includes("timed out") ? "timeout" : rejected ? "rejected" : "network",
        error: text,
      };
    }
  }

  // ---- channels ----

  getSubscribesChannels(address: string, height = 0, page = 0, pageSize = 20) {
    return fetchSubscribedChannels(address, height, page, pageSize);
  }

  getProfileFeed(address: string, options: ProfileFeedOptions) {
    return fetchProfileFeed(address, options);
  }
}

const heightOf = (answer: unknown) => Number((answer as { height?: number } | null)?.height) || 0;

const pinned = (node?: string | null) => (node ? { rpc: { fnode: node } } : undefined);

function profileRecord(fields: ProfileFields): UserInfoRecord {
  const clean = (text = "") => (legacy.superXSS ? legacy.superXSS(text) : text);
  const record = new legacy.UserInfo!();
  record.name.set(clean(fields.name));
  record.language.set(clean(fields.language));
  record.about.set(clean(fields.about));
  record.site.set(clean(fields.site));
  record.image.set(clean(fields.image));
  record.addresses.set(fields.addresses ?? []);
  record.ref.set(fields.ref ?? null);
  record.keys.set(fields.keys ?? null);
  return record;
}

let shared: AppInitializer | null = null;

/** The page's one service; made on first use, when the older client's scripts are loaded. */
export function getAppInitializer(): AppInitializer {
  return (shared ??= new AppInitializer(legacyAppConfig));
}
