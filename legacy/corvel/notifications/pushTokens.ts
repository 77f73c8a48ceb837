/** Registers this device at a proxy, which then sends push notifications for the account. */
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import type { Proxy16 } from "#entities/platform/node/proxy16";
import { settings as network } from "#shared/config/settings";
import { hexDecode } from "../../lib/index";
import type { Platform } from "../platform";
import { receivePush, type Push } from "./pushes";
import { readStored, writeStored } from "../localStorage";

/** The phone's push plugin, or a replacement that a page in a browser provides. */
export interface PushClient {
  isPermitted(): Promise<boolean>;
  askPermission(): Promise<boolean>;
  /** Browsers need the configuration of the push service. */
  getToken(configuration?: object): Promise<string>;
  /** Calls `listener` with each new token. Returns a function that removes it; a new listener replaces it, too. */
  onToken(listener: (token: string) => void): () => void;
  onMessage(listener: (push: Push) => void): () => void;
  unregister(): Promise<unknown>;
}

/** Application → token → address → proxy. */
type Registrations = Record<string, Record<string, Record<string, Record<string, true>>>>;

const KEY = "firebasetokens_v1";
/** The user's settings that a proxy needs, by the short names that it uses. */
const SETTINGS = {
  t: "transactions",
  u: "upvotes",
  d: "downvotes",
  c: "comments",
  a: "answers",
  f: "followers",
  cs: "commentScore",
  w: "win",
};

const page = globalThis as {
  cordova?: unknown;
  BuildInfo?: { packageName?: string };
  project_config?: { firebaseweb?: string };
  halvoradomain?: string;
};
const warn = (error: unknown) => console.warn("[corvel] pushes:", error);

function applicationId(): string {
  const id = page.BuildInfo?.packageName || globalThis.location?.hostname || page.halvoradomain || "";
  return ["localhost", "127.0.0.1"].includes(id) ? network.platformSite : id;
}

export class Firebase {
  readonly #platform: Platform;
  readonly #id = applicationId();
  #token?: string;
  #registrations: Registrations = {};
  #isDenied = false;
  #unsubscribers: (() => void)[] = [];
  /** Replaced at each sign-out. Results of requests from an earlier session are ignored. */
  #session = {};

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** Undefined in the desktop shell, and if the user denied notifications. */
  #client = (): PushClient | undefined => (desktopIpc || this.#isDenied ? undefined : this.#platform.app.pushClient);
  #device = () => this.#platform.app.options.device;
  #address = () => this.#platform.sdk.address.hvra()?.address;
  #request = (path: string, data: object, proxy?: Proxy16): Promise<any> =>
    this.#platform.app.api.fetchauth(path, data, { proxy });

  // ---- start and stop ----

  init = (done?: () => void): void => {
    done?.();
    this.#platform.app.user.isState((isSignedIn) => {
      if (isSignedIn) this.prepare((token) => token && void this.#setOnBestProxy().catch(warn));
    });
  };

  prepare = (done?: (token?: string) => void): void => {
    this.storage.load();
    if (this.#client()) this.permissions(done);
    else done?.();
  };

  /** Proxies send notifications until `revokeall`. The stored registrations stay, so that the next account can revoke them. */
  stop = (): void => {
    this.#session = {};
    for (const unsubscribe of this.#unsubscribers.splice(0)) unsubscribe();
    this.#token = undefined;
  };
  destroy = (done?: () => void): void => {
    this.stop();
    this.storage.clear();
    done?.();
  };

  /** Must be called before a sign-out, since the request is signed with the user's key. */
  revokeall = async (): Promise<unknown> => {
    this.#session = {};
    if (page.cordova) await this.#client()?.unregister().catch(warn);
    this.storage.clear();
    return this.request.revokeall();
  };

  isFirebaseConfigured = async (): Promise<boolean> => this.api.existanother();

  permissions = (done?: (token?: string) => void): void => {
    const client = this.#client()!;
    const session = this.#session;
    const isAllowed = async () => (await client.isPermitted()) || (await client.askPermission());
    isAllowed()
      .then((isGranted) => {
        if (session !== this.#session) return;
        if (isGranted) this.get(done);
        else this.#isDenied = true;
      })
      .catch(warn);
  };

  get = (done?: (token?: string) => void): void => {
    const client = this.#client()!;
    const session = this.#session;
    const ask = async () => {
      if (page.cordova) return client.getToken();
      const configuration = page.project_config?.firebaseweb;
      if (!configuration) throw new Error("window.project_config.firebaseweb");
      return client.getToken(JSON.parse(hexDecode(configuration)));
    };
    ask().then(
      (token) => {
        if (session !== this.#session) return;
        this.#setToken(token);
        if (page.cordova) this.events();
        done?.(token);
      },
      (error: unknown) => {
        console.warn("fcmToken not set on server", error);
        if (page.cordova) done?.();
      },
    );
  };

  #setToken(token: string): void {
    this.#token = token;
    this.#platform.fcmtoken = token;
    this.#platform.matrixchat.changeFcm();
  }

  // ---- pushes ----

  events = (): void => {
    const client = this.#client();
    for (const unsubscribe of this.#unsubscribers.splice(0)) unsubscribe();
    if (!client) return;
    this.#unsubscribers = [
      client.onMessage(
        (push) => void receivePush(this.#platform, push, () => this.#unsubscribers.length > 0).catch(warn),
      ),
      client.onToken((token) => {
        this.#setToken(token);
        this.#setOnBestProxy().catch(warn);
      }),
    ];
  };

  // ---- proxies ----

  /** The last proxy that supports push notifications. One that doesn't answer is skipped. */
  async #bestProxy(): Promise<Proxy16 | undefined> {
    const proxies = this.#platform.app.api.get.proxies();
    const requests = proxies.map(async (proxy) => {
      const { firebase } = (await proxy.get.info()).info ?? {};
      return Boolean(firebase?.useNotifications && firebase.inited);
    });
    const answers = await Promise.allSettled(requests);
    return proxies.findLast((_proxy, i) => answers[i].status === "fulfilled" && answers[i].value);
  }

  async #setOnBestProxy(): Promise<void> {
    const proxy = await this.#bestProxy();
    if (proxy) await this.set(proxy);
  }

  getNotificationsProxy = async (): Promise<Proxy16> => {
    const proxy = await this.#bestProxy();
    if (!proxy) throw "none";
    await this.api.checkProxy(proxy);
    return proxy;
  };

  set = async (proxy: Proxy16): Promise<void> => {
    const token = this.#token;
    try {
      if (!token) throw "emptytoken";
      await this.api.checkProxy(proxy);
      const isListed = await this.api.exist(proxy, this.#address(), token);
      if (!isListed && this.api.existanother()) await this.request.revokeall(); // those of an earlier token or account
      if (this.#token === token) await this.api.setToken(this.#address(), token, proxy);
    } catch (error) {
      warn(error);
    }
  };

  settings = async (proxy?: Proxy16): Promise<void> => {
    if (!this.#client() || !this.#token) return;
    const used = proxy ?? (await this.#bestProxy());
    if (!used) throw "proxy";
    try {
      await this.api.checkProxy(used);
      await this.api.setSettings(used);
    } catch (error) {
      warn(error);
    }
  };

  getSettings = (): Record<string, unknown> => {
    const { meta } = this.#platform.sdk.usersettings;
    const supported = Object.entries(SETTINGS).filter(([, setting]) => meta[setting]);
    return {
      ...Object.fromEntries(supported.map(([name, setting]) => [name, meta[setting].value])),
      web: !page.cordova,
    };
  };

  /** The registrations from this device. */
  readonly storage = {
    key: KEY,
    data: (): Registrations => this.#registrations,
    load: (): void => void (this.#registrations = readStored(KEY, {})),
    save: (): void => {
      try {
        writeStored(KEY, this.#registrations);
      } catch (error) {
        warn(error);
      }
    },
    clear: (): void => {
      this.#registrations = {};
      try {
        localStorage.removeItem(KEY);
      } catch {
        // local storage is blocked, so nothing is stored
      }
    },
    get: (proxy: Proxy16, address: string, token: string): true | undefined =>
      this.#registrations[this.#id]?.[token]?.[address]?.[proxy.id],
    set: (proxy: Proxy16, address: string, token: string): void => {
      const tokens = (this.#registrations[this.#id] ??= {});
      ((tokens[token] ??= {})[address] ??= {})[proxy.id] = true;
      this.storage.save();
    },
  };

  readonly request = {
    info: (proxy?: Proxy16) => this.#request("firebase/info", {}, proxy),
    mytokens: (proxy?: Proxy16) => this.#request("firebase/mytokens", { device: this.#device() }, proxy),
    setToken: (token: string, proxy?: Proxy16) => {
      const registration = { device: this.#device(), token, id: this.#id, settings: this.getSettings() };
      return this.#request("firebase/set", registration, proxy);
    },
    setSettings: (proxy?: Proxy16) =>
      this.#request("firebase/settings", { device: this.#device(), settings: this.getSettings() }, proxy),
    revoke: (token: string, proxy?: Proxy16) => this.#request("firebase/revoke", { token }, proxy),
    revokeDevice: (proxy?: Proxy16) => this.#request("firebase/revokedevice", { device: this.#device() }, proxy),
    /** Resolves when all proxies have answered: a late revocation would undo the next registration. */
    revokeall: () =>
      Promise.allSettled(this.#platform.app.api.get.proxies().map((proxy) => this.request.revokeDevice(proxy))),
    addMiniappToken: (appId: string, address: string, proxy?: Proxy16) =>
      this.#request("miniapp/addToken", { appId, address }, proxy),
    checkMiniappToken: (appId: string, address: string, proxy?: Proxy16) =>
      this.#request("miniapp/checkToken", { appId, address }, proxy),
  };

  readonly api = {
    checkProxy: async (proxy: Proxy16): Promise<void> => {
      const { id = "" } = await this.request.info(proxy);
      if (!String(id).split(",").includes(this.#id)) throw "proxyfirebaseid";
    },
    exist: async (proxy: Proxy16, _address: string | undefined, token: string): Promise<boolean> => {
      const { tokens = [] } = await this.request.mytokens(proxy);
      return (tokens as { token: string; id: string }[]).some(
        (entry) => entry.token === token && entry.id === this.#id,
      );
    },
    /** Whether any registration from this device is stored. */
    existanother: (_proxy?: Proxy16, _address?: string): boolean =>
      Object.keys(this.#registrations[this.#id] ?? {}).length > 0,
    setToken: async (address: string | undefined, token: string, proxy?: Proxy16): Promise<void> => {
      if (!address) throw "address";
      if (!proxy) throw "proxy";
      await this.request.setToken(token, proxy);
      this.storage.set(proxy, address, token);
    },
    setSettings: async (proxy?: Proxy16): Promise<void> => {
      if (!proxy) throw "proxy";
      await this.request.setSettings(proxy);
    },
    revokeDevice: (proxy?: Proxy16) => this.request.revokeDevice(proxy),
    revoke: async (token: string, proxy?: Proxy16): Promise<void> => {
      if (!this.#address()) throw undefined;
      await this.request.revoke(token, proxy);
    },
    /** For a mini-app's own server, which sends its notifications through the proxy. */
    addMiniappToken: async (appId: string, address: string, proxy: Proxy16) => {
      if (!this.api.existanother()) throw "firebase:not_configured";
      const added = await this.request.addMiniappToken(appId, address, proxy);
      const port = proxy.port ? `:${proxy.port}` : "";
      return { token: added.token, address: added.address, proxy: `https://${proxy.host}${port}` };
    },
    checkMiniappToken: (appId: string, address: string, proxy?: Proxy16) =>
      this.request.checkMiniappToken(appId, address, proxy),
  };
}
