/**
 * The client for the platform's proxies. One proxy is the current one. When it fails a node call, another is tried. If
 * it does not respond at all, one that does becomes the current one. Requests by path go to a single proxy and fail
 * with it. The first call builds the list of proxies.
 */
import { sleep, withTimeout } from "#shared/lib/async/timeout";
import { pretry } from "#entities/platform/lib/waiting";
import { rand } from "#entities/platform/lib/random";
import { desktopIpc } from "./desktop/ipc";
import { System16 } from "./desktop/system16";
import type { WssDummy } from "./desktop/wssDummy";
import { codeOf, isNetworkFailure, NETWORK_FAILURE, PINNED_NODE_FAILED, TIMED_OUT } from "./failures";
import type { PlatformApp, ProxyMeta } from "./platformApp";
import { Proxy16, proxyId } from "./proxy16";
import { GRACE_MS, type RequestOptions, type RpcOptions } from "./proxyRequest";
import { readAddedProxies, readChoice, writeAddedProxies, writeChoice } from "./storedChoices";

export interface NodeCallOptions {
  /** The proxy to use, or its id; the current one when absent. */
  proxy?: string | Proxy16;
  rpc?: RpcOptions;
  /** No retry: the caller repeats the call itself. */
  once?: boolean;
}

export interface PathOptions {
  proxy?: string | Proxy16;
  /** Sign the request. */
  auth?: boolean;
}

type ReadyTest = "use" | "useexternal";

const MAX_ATTEMPTS = 3;
/** For `rpcwide`, when a proxy never completes its response. */
const WIDE_TIMEOUT_MS = 20_000;
const HEAD_START_MS = 1000;
/** Globals that pages of the older client use. */
const page = globalThis as {
  /** Shows a loading indicator, which hides itself after a while. */
  globalpreloader?(isShown: boolean): void;
  project_config?: { archivedPeertubeServers?: string[] };
};

export class Api {
  readonly #app: PlatformApp;
  #proxies: Proxy16[] = [];
  #currentId?: string;
  #pinnedNode?: string;
  #translator?: Proxy16;
  #isInitialised = false;
  #initialising?: Promise<void>;
  readonly #sharedCalls = new Map<string, Promise<unknown>>();

  constructor(app: PlatformApp) {
    this.#app = app;
  }

  /** Builds the list and chooses a proxy. Whether that one responds is checked afterwards. */
  async init(onPinged?: () => void): Promise<void> {
    this.#pinnedNode = readChoice("fixednode");
    const { listofproxies: builtIn = [], translateApiProxy } = this.#app.options;
    if (desktopIpc) await this.#addLocal();
    builtIn.forEach((meta) => this.#add(meta));
    if (translateApiProxy && !this.#translator) this.#translator = this.#create(translateApiProxy);
    readAddedProxies().forEach((meta) => this.#add(meta));

    const chosen = readChoice("currentproxy");
    if (chosen && this.get.byid(chosen)) this.#currentId = chosen;
    if (!this.get.current() && builtIn.length) this.#currentId = proxyId(builtIn[rand(0, builtIn.length - 1)]);
    this.#isInitialised = true;
    for (const proxy of this.#proxies) void proxy.api.actualping(); // to know early which ones respond
    void this.changeProxyIfNeed().then(onPinged);
  }

  async initIf(onPinged?: () => void): Promise<void> {
    if (this.#isInitialised) return;
    this.#initialising ??= this.init(onPinged).finally(() => (this.#initialising = undefined));
    await this.#initialising;
  }

  destroy(): void {
    this.#proxies.forEach((proxy) => proxy.destroy());
    this.#proxies = [];
    this.#translator = undefined;
    this.#isInitialised = false;
  }

  /** Calls a method of a node. The parameters are a list for most methods, and an object for a few. */
  async rpc(
    method: string,
    parameters?: object,
    options: NodeCallOptions = {},
    tried: unknown[] = [],
  ): Promise<unknown> {
    if (!method) throw "method";
    await this.initIf();
    const mayUseAny = !options.proxy && !options.rpc?.fnode;
    const untried = mayUseAny ? this.#inOrder().filter((one) => !tried.includes(one)) : [];
    const proxy = untried[0] ?? options.proxy ?? this.#inOrder()[0];
    // a broadcast may take long, so no other proxy is asked while it runs
    const mayAskOthers = untried.length > 1 && !options.once && !method.startsWith("sendraw");
    let request: Promise<unknown> | undefined;
    try {
      request = this.#proxyFor({ proxy }).rpc(method, parameters, options.rpc);
      const data = await (mayAskOthers ? withTimeout(request, GRACE_MS, method) : request);
      this.#app.apiHandlers?.success({ rpc: true });
      return data;
    } catch (error) {
      const failure = error ?? NETWORK_FAILURE;
      const code = codeOf(failure);
      const isUnresponsive = !code || code === TIMED_OUT;
      if ((isUnresponsive || mayAskOthers) && tried.length + 1 < MAX_ATTEMPTS && !options.once) {
        if (isUnresponsive && proxy instanceof Proxy16) proxy.ping = 0; // so that the next check sends a new ping
        if (isUnresponsive) void this.changeProxyIfNeedWithDirect();
        const others = this.rpc(method, parameters, options, [...tried, proxy]);
        return Promise.any([request ?? others, others]).catch(() => others); // the first may only be slow
      }
      const isUnreachable = isNetworkFailure(failure) || failure === "proxy" || code === 408 || code === -28;
      if (code !== PINNED_NODE_FAILED && isUnreachable) this.#app.apiHandlers?.error({ rpc: true });
      throw failure;
    }
  }

  /** As `rpc`, but equal calls share one request while it is running. */
  rpcwt(method: string, parameters?: unknown[], options?: NodeCallOptions): Promise<unknown> {
    const key = JSON.stringify([method, parameters, options]);
    let call = this.#sharedCalls.get(key);
    if (!call) {
      call = this.rpc(method, parameters, options).finally(() => this.#sharedCalls.delete(key));
      this.#sharedCalls.set(key, call);
    }
    return call;
  }

  /** Calls the method through every proxy. Returns the data or the error of each, by its id. */
  async rpcwide(
    method: string,
    parameters?: unknown[],
    options: NodeCallOptions & { changedata?: (data: any, proxy: string) => unknown } = {},
  ): Promise<Record<string, { data?: any; error?: unknown }>> {
    const { changedata = (data: unknown) => data } = options;
    const ask = async ({ id }: Proxy16) => {
      try {
        const request = this.rpc(method, parameters, { ...options, proxy: id });
        return [id, { data: changedata(await withTimeout(request, WIDE_TIMEOUT_MS, method), id) }];
      } catch (error) {
        return [id, { error }];
      }
    };
    return Object.fromEntries(await Promise.all(this.#proxies.map(ask)));
  }

  async fetch(path: string, data?: object | null, options: PathOptions = {}): Promise<any> {
    await this.initIf();
    const proxy = this.#proxyFor(options);
    const handlers = proxy.id === this.#currentId ? this.#app.apiHandlers : undefined;
    try {
      const answer = await (options.auth ? proxy.fetchauth(path, data) : proxy.fetch(path, data));
      handlers?.success({ api: true });
      return answer;
    } catch (failure) {
      if (isNetworkFailure(failure)) handlers?.error({ api: true });
      throw failure;
    }
  }

  fetchauth = (path: string, data?: object | null, options?: PathOptions): Promise<any> =>
    this.fetch(path, data, { ...options, auth: true });

  /** The answers of all proxies, or nothing when one fails. */
  async fetchauthall(path: string, data?: object | null): Promise<any[] | undefined> {
    const calls = this.#proxies.map(({ id }) => this.fetchauth(path, data, { proxy: id }));
    return Promise.all(calls).catch(() => undefined);
  }

  readonly ready = {
    use: (): number | boolean => this.ready.proxies().length || !this.#proxies.length,
    useexternal: (): number | boolean =>
      this.ready.proxies().filter((proxy) => !proxy.direct).length || !this.#proxies.length,
    proxies: (): Proxy16[] => this.#proxies.filter((proxy) => proxy.successping),
  };

  readonly wait = {
    /** Resolves when the test passes, or after `total` ms. Check `ready` for which of the two. */
    ready: (test: ReadyTest = "use", total?: number): Promise<void> => pretry(this.ready[test], 20, total),
  };

  readonly get = {
    current: (): Proxy16 | undefined => this.get.byid(this.#currentId),
    currentstring: (): string | undefined => this.#currentId,
    proxies: (): Proxy16[] => this.#proxies,
    byid: (id?: string): Proxy16 | undefined => this.#proxies.find((proxy) => proxy.id === id),
    byidwithadd: (id: string): Proxy16 => {
      const [host, port, wss] = id.split(":");
      return this.get.byid(id) ?? this.#create({ host, port, wss });
    },
    /** The one that the desktop shell runs on this device. */
    direct: (): Proxy16 | undefined => this.#proxies.find((proxy) => proxy.direct),
    directpr: async (): Promise<Proxy16 | undefined> => this.get.direct(),
    fixednode: (): string | undefined => this.#pinnedNode,
    currentwss: async (): Promise<{ url?: string; dummy?: WssDummy; proxy: Proxy16 }> => {
      await this.initIf();
      const proxy = this.#proxyFor({});
      return proxy.direct ? { dummy: proxy.system.wssdummy, proxy } : { url: proxy.url.wss(), proxy };
    },
    working: async (): Promise<Proxy16[]> => {
      const tests = await Promise.all(this.#proxies.map((proxy) => proxy.api.actualping()));
      return this.#proxies.filter((_proxy, i) => tests[i]);
    },
    /**
     * A proxy whose faucet can pay the coins for a registration. One proxy, chosen at random, gets a head start: if a
     * proxy wrongly claims that it can pay, another has a chance the next time.
     */
    proxywithwallet: async (excludedIds: string[] = []): Promise<Proxy16> => {
      const proxies = this.#proxies.filter(({ id }) => !excludedIds.includes(id));
      const favourite = rand(0, proxies.length - 1);
      const checks = proxies.map(async (proxy, i) => {
        if (i !== favourite) await sleep(HEAD_START_MS);
        const { ready, unspents } = (await proxy.get.info()).info?.wallet?.addresses?.registration ?? {};
        if (!ready || !unspents) throw new Error("no registration wallet");
        return proxy;
      });
      return Promise.any(checks).catch(() => {
        throw "noproxywithwallet";
      });
    },
    /** A proxy whose faucet can pay. It stays the same one as long as it is in the list. */
    proxywithwalletls: async (): Promise<Proxy16> => {
      page.globalpreloader?.(true);
      const found = await this.get.proxywithwallet();
      const proxy = this.get.byid(readChoice("regproxy")) ?? found;
      writeChoice("regproxy", proxy.id);
      return proxy;
    },
  };

  readonly set = {
    current: async (id: string, reconnect?: boolean): Promise<Proxy16> => {
      const proxy = this.#choose(id);
      if (reconnect) this.#app.platform?.ws?.reconnect();
      return proxy;
    },
    /** Makes the proxy the current one, and resolves once it has selected a node. */
    currentwithnode: async (id: string, reconnect?: boolean): Promise<Proxy16> => {
      const proxy = this.#choose(id);
      await proxy.api.nodes.select();
      if (reconnect) this.#app.platform?.ws?.reconnect();
      return proxy;
    },
    /** Pins every proxy to a node, or to none. */
    fixednode: (key?: string | null): void => {
      this.#pinnedNode = key || undefined;
      writeChoice("fixednode", this.#pinnedNode);
      if (key) for (const proxy of this.#proxies) proxy.current = { key };
    },
  };

  /** Replaces the current proxy if it doesn't respond. Returns 1 if it responds, else the number of proxies that do. */
  async changeProxyIfNeed(): Promise<number> {
    const current = this.get.current();
    if (await current?.api.actualping()) return 1;
    const working = await this.get.working();
    if (working.length && current === this.get.current()) this.#changeTo(working[0]);
    return working.length;
  }

  /** Like `changeProxyIfNeed`, but when no proxy responds, the one on this device is chosen. */
  async changeProxyIfNeedWithDirect(): Promise<void> {
    const local = this.get.direct();
    if ((await this.changeProxyIfNeed()) || !local) return;
    this.#choose(local.id);
    void local.api.nodes.canchange();
  }

  async changeProxyRandom(): Promise<number> {
    await Promise.all(this.#proxies.map((proxy) => proxy.api.ping()));
    const working = await this.get.working();
    if (working.length) this.#changeTo(working[rand(0, working.length - 1)]);
    return working.length;
  }

  /** Chooses the proxy before it is known whether it responds. */
  async changeProxyRandomWithoutPing(): Promise<true> {
    if (!this.#proxies.length) throw "proxy";
    const proxy = this.#proxies[rand(0, this.#proxies.length - 1)];
    this.#changeTo(proxy);
    await proxy.api.ping();
    return true;
  }

  getCurrentBlock = (): number => Math.max(0, ...this.#proxies.map((proxy) => proxy.currentBlock));

  async getPeertubeserversList(): Promise<void> {
    const servers = await this.get
      .current()
      ?.api.peertubeserversList()
      .catch(() => undefined);
    if (servers) (page.project_config ??= {}).archivedPeertubeServers = servers;
  }

  addproxy(meta: ProxyMeta): Proxy16 | undefined {
    const proxy = this.#add(meta);
    if (proxy) writeAddedProxies([...readAddedProxies(), meta]);
    return proxy;
  }

  removeproxy(id: string): void {
    writeAddedProxies(readAddedProxies().filter((meta) => proxyId(meta) !== id));
    const proxy = this.get.byid(id);
    if (proxy?.direct) return;
    proxy?.destroy();
    this.#proxies = this.#proxies.filter((other) => other !== proxy);
    if (this.#currentId === id && this.#proxies.length) this.#currentId = this.#proxies[0].id;
  }

  editproxy(id: string, { host, port, wss }: ProxyMeta): Proxy16 | undefined {
    const proxy = this.get.byid(id);
    proxy?.changed({ host, ports: { https: port, wss } });
    return proxy;
  }

  /** Replaces the stored address of a proxy. */
  editinsaved(oldId: string, { host, port, wss }: Proxy16): void {
    const list = readAddedProxies();
    const index = list.findIndex((meta) => proxyId(meta) === oldId);
    if (index >= 0) writeAddedProxies(list.with(index, { ...list[index], host, port, wss }));
  }

  readonly translate = {
    share: (txid: string, dl: string, options?: RequestOptions) => this.#translate("share", { txid, dl }, options),
    comment: (id: string, dl: string, options?: RequestOptions) => this.#translate("comment", { id, dl }, options),
  };

  async #translate(what: string, data: object, options?: RequestOptions): Promise<any> {
    if (!this.#translator) throw "translate:ApiProxy";
    return this.#translator.fetchauth(`translate/${what}`, data, options);
  }

  /** Adds the proxy on this device. The desktop shell knows its ports. */
  async #addLocal(): Promise<void> {
    const system = new System16(this.#app, null, true);
    system.listen();
    try {
      const { https = 0, wss = 0 } = (await system.api.get.settings())?.server?.ports ?? {};
      this.#add({ host: "localhost", port: https, wss, direct: true });
    } catch (error) {
      console.warn("[api] no proxy on this device:", error);
    } finally {
      system.stop();
    }
  }

  #create = (meta: ProxyMeta) => new Proxy16(meta, this.#app, this);

  #add(meta: ProxyMeta): Proxy16 | undefined {
    const proxy = this.#create(meta);
    if (!(proxy.valid() || proxy.direct) || this.get.byid(proxy.id)) return undefined;
    this.#proxies.push(proxy);
    void proxy.init();
    return proxy;
  }

  #proxyFor({ proxy }: Pick<NodeCallOptions, "proxy">): Proxy16 {
    const found = proxy instanceof Proxy16 ? proxy : this.get.byid(proxy ?? this.#currentId);
    if (!found) throw "proxy";
    return found;
  }

  /** The current one first, unresponsive ones last. */
  #inOrder(): Proxy16[] {
    const rank = ({ id, isUnresponsive }: Proxy16) => (isUnresponsive ? 2 : 0) + (id === this.#currentId ? 0 : 1);
    return this.#proxies.toSorted((one, other) => rank(one) - rank(other));
  }

  #choose(id: string): Proxy16 {
    const proxy = this.get.byid(id);
    if (!proxy) throw "hasnt";
    this.#currentId = id;
    writeChoice("currentproxy", id);
    return proxy;
  }

  /** Doesn't wait until the new proxy has selected a node. */
  #changeTo({ id }: Proxy16): void {
    this.set.currentwithnode(id, true).catch((error) => console.warn("[api] no node from the new proxy:", error));
  }
}
