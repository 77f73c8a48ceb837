/** Lets one proxy send pushes about the account to this device. */
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import type { Proxy16 } from "#entities/platform/node/proxy16";
import { settings as network } from "#shared/config/settings";
import { hexDecode } from "../../lib/index";
import type { Platform } from "../platform";
import { receivePush, type Push } from "./pushes";
import { readStored, writeStored } from "../localStorage";

/** The phone's push plugin, or what a browser's page uses in its place. */
export interface PushClient {
  isPermitted(): Promise<boolean>;
  askPermission(): Promise<boolean>;
  /** Browsers need the configuration of the service. */
  getToken(configuration?: object): Promise<string>;
  /** Told of each new token. Gives what ends it, as does the next. */
  onToken(listener: (token: string) => void): () => void;
  onMessage(listener: (push: Push) => void): () => void;
  unregister(): Promise<unknown>;
}

/** By application, token, address and proxy. */
type Registered = Record<string, Record<string, Record<string, Record<string, true>>>>;

const KEY = "firebasetokens_v1";
/** The settings that a proxy follows, by its short names. */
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
  #registered: Registered = {};
  #isRefused = false;
  #listening: (() => void)[] = [];
  /** Another one after each sign-out: what was asked for before comes too late. */
  #session = {};

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** None in the desktop shell, and where the user wants no notifications. */
  #client = (): PushClient | undefined => (desktopIpc || this.#isRefused ? undefined : this.#platform.app.pushClient);
  #device = () => this.#platform.app.options.device;
  #address = () => this.#platform.sdk.address.hvra()?.address;
  #ask = (path: string, data: object, proxy?: Proxy16): Promise<any> =>
    this.#platform.app.api.fetchauth(path, data, { proxy });

  // ---- start and end ----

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

  /** The proxies go on until `revokeall`: by the record that stays the next account knows that there is something to revoke. */
  stop = (): void => {
    this.#session = {};
    for (const end of this.#listening.splice(0)) end();
    this.#token = undefined;
  };
  destroy = (done?: () => void): void => {
    this.stop();
    this.storage.clear();
    done?.();
  };

  /** For a sign-out, while the key is still there: the request is signed. */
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
        else this.#isRefused = true;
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
        this.#keep(token);
        if (page.cordova) this.events();
        done?.(token);
      },
      (error: unknown) => {
        console.warn("fcmToken not set on server", error);
        if (page.cordova) done?.();
      },
    );
  };

  #keep(token: string): void {
    this.#token = this.#platform.fcmtoken = token;
    this.#platform.matrixchat.changeFcm();
  }

  // ---- pushes ----

  events = (): void => {
    const client = this.#client();
    for (const end of this.#listening.splice(0)) end();
    if (!client) return;
    this.#listening = [
      client.onMessage((push) => void receivePush(this.#platform, push, () => this.#listening.length > 0).catch(warn)),
      client.onToken((token) => {
        this.#keep(token);
        this.#setOnBestProxy().catch(warn);
      }),
    ];
  };

  // ---- proxies ----

  /** The last one that offers pushes. One that doesn't answer offers none. */
  async #bestProxy(): Promise<Proxy16 | undefined> {
    const proxies = this.#platform.app.api.get.proxies();
    const offers = proxies.map(async (proxy) => {
      const { firebase } = (await proxy.get.info()).info ?? {};
      return Boolean(firebase?.useNotifications && firebase.inited);
    });
    const answers = await Promise.allSettled(offers);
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
      if (!isListed && this.api.existanother()) await this.request.revokeall();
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
    const known = Object.entries(SETTINGS).filter(([, setting]) => meta[setting]);
    return { ...Object.fromEntries(known.map(([name, setting]) => [name, meta[setting].value])), web: !page.cordova };
  };

  /** What was registered from here. */
  readonly storage = {
    key: KEY,
    data: (): Registered => this.#registered,
    load: (): void => void (this.#registered = readStored(KEY, {})),
    save: (): void => {
      try {
        writeStored(KEY, this.#registered);
      } catch (error) {
        warn(error);
      }
    },
    clear: (): void => {
      this.#registered = {};
      try {
        localStorage.removeItem(KEY);
      } catch {
        // then nothing is kept there
      }
    },
    get: (proxy: Proxy16, address: string, token: string): true | undefined =>
      this.#registered[this.#id]?.[token]?.[address]?.[proxy.id],
    set: (proxy: Proxy16, address: string, token: string): void => {
      const tokens = (this.#registered[this.#id] ??= {});
      ((tokens[token] ??= {})[address] ??= {})[proxy.id] = true;
      this.storage.save();
    },
  };

  readonly request = {
    info: (proxy?: Proxy16) => this.#ask("firebase/info", {}, proxy),
    mytokens: (proxy?: Proxy16) => this.#ask("firebase/mytokens", { device: this.#device() }, proxy),
    setToken: (token: string, proxy?: Proxy16) => {
      const registration = { device: this.#device(), token, id: this.#id, settings: this.getSettings() };
      return this.#ask("firebase/set", registration, proxy);
    },
    setSettings: (proxy?: Proxy16) =>
      this.#ask("firebase/settings", { device: this.#device(), settings: this.getSettings() }, proxy),
    revoke: (token: string, proxy?: Proxy16) => this.#ask("firebase/revoke", { token }, proxy),
    revokeDevice: (proxy?: Proxy16) => this.#ask("firebase/revokedevice", { device: this.#device() }, proxy),
    /** Ends when all have answered: a late one would undo the next registration. */
    revokeall: () =>
      Promise.allSettled(this.#platform.app.api.get.proxies().map((proxy) => this.request.revokeDevice(proxy))),
    addMiniappToken: (appId: string, address: string, proxy?: Proxy16) =>
      this.#ask("miniapp/addToken", { appId, address }, proxy),
    checkMiniappToken: (appId: string, address: string, proxy?: Proxy16) =>
      this.#ask("miniapp/checkToken", { appId, address }, proxy),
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
    existanother: (_proxy?: Proxy16, _address?: string): boolean =>
      Object.keys(this.#registered[this.#id] ?? {}).length > 0,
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
    /** For a mini-application's own server, which sends its pushes through the proxy. */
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
