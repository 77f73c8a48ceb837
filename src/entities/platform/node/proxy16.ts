/** A proxy of the platform: its address, whether it responds, and the node that it uses for this client. */
import type { Api } from "./api";
import { System16 } from "./desktop/system16";
import { codeOf, isNetworkFailure, PINNED_NODE_FAILED, TIMED_OUT } from "./failures";
import type { PlatformApp, ProxyMeta } from "./platformApp";
import { ProxyRequest, type RequestOptions, type RpcOptions } from "./proxyRequest";

interface SelectedNode {
  key: string;
}

interface ProxyInfo {
  wallet?: { addresses?: { registration?: { ready?: unknown; unspents?: unknown } } };
  captcha?: { hexCaptcha?: boolean };
  /** Push notifications. */
  firebase?: { useNotifications?: boolean; inited?: boolean };
}

interface ProxySettings {
  ports?: { https?: number | string; wss?: number | string };
  host?: string;
  enabled?: boolean;
  ssl?: unknown;
}

type Listener = (...args: any[]) => void;

const PING_TIMEOUT_MS = 4000;
/** How long the result of a ping stays valid. */
const SUCCESS_TTL_MS = 120_000;
const FAILURE_TTL_MS = 30_000;
/** Errors of a node that is busy or unreachable: another node may serve the call. */
const NODE_ERRORS = new Set<unknown>([408, 429, -28, -1]);
const MAX_NODE_CHANGES = 2;

export const proxyId = ({ host, port, wss }: Pick<ProxyMeta, "host" | "port" | "wss">): string =>
  `${host}:${port}:${wss}`;

export class ProxyNode {
  readonly host: string;
  readonly port: number | string;
  readonly wss: number | string;
  readonly id: string;

  constructor({ host = "", port = 0, wss = 0 }: Partial<ProxyMeta>) {
    this.host = host;
    this.port = port;
    this.wss = wss;
    this.id = proxyId(this);
  }
}

export class Proxy16 {
  host: string;
  port: number | string;
  wss: number | string;
  id: string;
  readonly secure: boolean;
  readonly direct: boolean;
  readonly user: boolean;
  enabled = true;
  /** Greatest block height that a ping has reported. */
  currentBlock = 0;
  /** The node that the proxy uses for this client. */
  current?: SelectedNode;
  /** Scope of signed requests. */
  session?: string;
  /** Until when the result of the last ping is valid. */
  ping = 0;
  pingerror = false;
  /** True once any ping has succeeded. */
  successping = false;
  lastinfo: ProxyInfo = {};
  /** Listeners by name. */
  readonly clbks: Record<"tick" | "changed" | "changednode", Record<string, Listener>> = {
    tick: {},
    changed: {},
    changednode: {},
  };
  /** Lets the proxy's owner manage it. Also sends the requests to a proxy on this device. */
  readonly system: System16;

  readonly #app: PlatformApp;
  /** The client that lists this proxy. */
  readonly #client: Api;
  readonly #request: ProxyRequest;
  #nodes: ProxyNode[] = [];
  #runningPing?: Promise<any>;
  #archivedServers?: string[];
  #archiveRequest?: Promise<any>;
  /** The state that was last sent to the listeners, as JSON. */
  #state = "";

  constructor(meta: Partial<ProxyMeta>, app: PlatformApp, client: Api) {
    this.host = meta.host ?? "";
    this.port = meta.port ?? 0;
    this.wss = meta.wss ?? 0;
    this.secure = meta.secure !== false;
    this.direct = meta.direct ?? false;
    this.user = meta.user ?? false;
    this.id = proxyId(this);
    this.#app = app;
    this.#client = client;
    this.#request = new ProxyRequest(app, this);
    this.system = new System16(app, this, this.direct);
  }

  valid = (): boolean => Boolean(this.host && this.port && this.wss);

  get isUnresponsive(): boolean {
    return this.#request.isUnresponsive;
  }

  /** Sends no request. */
  async init(): Promise<void> {
    this.system.listen();
    this.system.clbks.tick.proxy = (_settings, state) => this.#notify(state);
    const pinnedNode = this.#client.get.fixednode();
    if (pinnedNode) this.current = { key: pinnedNode };
  }

  destroy(): void {
    this.system.stop();
    this.#nodes = [];
  }

  export(): ProxyMeta {
    const { host, port, wss, user, secure } = this;
    return secure ? { host, port, wss, user } : { host, port, wss, user, secure };
  }

  #notify(state?: object): void {
    const listeners = Object.values(this.clbks.tick);
    if (!state || !listeners.length) return;
    const json = JSON.stringify(state);
    const isNew = json !== this.#state;
    this.#state = json;
    for (const listener of listeners) listener(state, isNew);
  }

  readonly url = {
    https: () => `http${this.secure ? "s" : ""}://${this.host}:${this.port}`,
    wss: () => `ws${this.secure ? "s" : ""}://${this.host}:${this.wss}`,
    /** The plain addresses, one port below. */
    http: () => `http://${this.host}:${Number(this.port) - 1}`,
    ws: () => `ws://${this.host}:${Number(this.wss) - 1}`,
  };

  /** Calls a method of a node. When the node is in trouble, the proxy is asked for another one. */
  async rpc(method: string, parameters?: object, options: RpcOptions = {}, attempt = 0): Promise<unknown> {
    const { fnode } = options;
    const node = fnode ?? this.current?.key ?? options.node;
    const all = node ? { ...options, node } : options;
    try {
      if (this.direct) return await this.system.rpc(method, parameters, all);
      return await this.#request.rpc(this.url.https(), method, parameters, all);
    } catch (failure) {
      if (fnode) throw typeof failure === "object" && failure ? { ...failure, code: PINNED_NODE_FAILED } : failure;
      const code = codeOf(failure);
      const isNodeError = NODE_ERRORS.has(code) || (code === TIMED_OUT && this.#isPingFresh());
      // no response: the last ping says nothing any more
      if (code === TIMED_OUT || isNetworkFailure(failure)) this.ping = 0;
      if (!isNodeError || !node || attempt >= MAX_NODE_CHANGES || !(await this.api.nodes.canchange(node)))
        throw failure;
      return this.rpc(method, parameters, options, attempt + 1);
    }
  }

  fetch = (path: string, data?: object | null, options?: RequestOptions): Promise<any> =>
    this.direct ? this.system.fetch(path, data ?? {}) : this.#request.fetch(this.url.https(), path, data, options);

  fetchauth = (path: string, data?: object | null, options?: RequestOptions): Promise<any> =>
    this.fetch(path, data, { ...options, auth: true });

  readonly api = {
    ping: (): Promise<any> => (this.#runningPing ??= this.#ping().finally(() => (this.#runningPing = undefined))),

    /** Whether the proxy responds. Sends a ping only when the result of the last one has expired. */
    actualping: async (): Promise<unknown> => {
      if (this.#isPingFresh()) return !this.pingerror;
      return this.api.ping().catch(() => false);
    },

    /** Hosts of archived video servers. Fetched once. */
    peertubeserversList: async (): Promise<string[] | undefined> => {
      if (this.#archivedServers) return this.#archivedServers;
      this.#archiveRequest ??= this.fetch("peertubeserversList").finally(() => (this.#archiveRequest = undefined));
      this.#archivedServers = (await this.#archiveRequest).archivedPeertubeServers;
      return this.#archivedServers;
    },

    nodes: {
      select: async () => {
        const answer = await this.fetch("nodes/select", { fixed: this.#client.get.fixednode() ?? "" });
        this.changeNode(answer.node);
        return answer;
      },
      canchange: async (node?: string): Promise<boolean> => {
        try {
          return this.changeNode((await this.fetch("nodes/canchange", { node })).node) ?? false;
        } catch {
          return false;
        }
      },
      get: async () => {
        const answer = await this.fetch("nodes/get");
        for (const record of answer.nodes ?? []) this.#nodes.push(new ProxyNode(record));
        return answer;
      },
      add: (record: Partial<ProxyMeta>) => {
        const node = new ProxyNode(record);
        if (!this.api.nodes.find(node.id)) this.#nodes.push(node);
      },
      addlist: (records: Partial<ProxyMeta>[]) => records.forEach(this.api.nodes.add),
      find: (id: string) => this.#nodes.find((node) => node.id === id),
    },
  };

  readonly get = {
    nodes: () => this.#nodes,
    name: () => (this.direct ? "Local proxy" : this.url.https()),
    info: async (): Promise<{ info?: ProxyInfo }> => {
      const answer = await this.fetchauth("info");
      this.lastinfo = answer.info ?? {};
      return answer;
    },
    stats: () => this.fetchauth("stats"),
  };

  hasHexCaptcha = (): boolean => this.lastinfo.captcha?.hexCaptcha ?? false;

  async refreshNodes(): Promise<void> {
    await this.api.nodes.select().catch(() => {});
  }

  /** Returns true if it is another node than before. */
  changeNode(node?: SelectedNode): true | undefined {
    if (!node || node.key === this.current?.key) return undefined;
    this.current = node;
    this.#app.platform?.ws?.reconnect();
    for (const listener of Object.values(this.clbks.changednode)) listener();
    return true;
  }

  /** Applies new settings of the proxy. Returns true if its notification socket has to reconnect. */
  changed(settings: ProxySettings): boolean {
    const { ports, host, enabled, ssl } = settings;
    const mustReconnect = Boolean(ports?.wss || host || ssl);
    if (ports || host) {
      const oldId = this.id;
      this.port = ports?.https || this.port;
      this.wss = ports?.wss || this.wss;
      this.host = host || this.host;
      this.id = proxyId(this);
      this.#client.editinsaved(oldId, this);
      if (this.#client.get.currentstring() === oldId) this.#client.set.current(this.id, mustReconnect);
    }
    if (enabled !== undefined) this.enabled = enabled;
    for (const listener of Object.values(this.clbks.changed)) listener(settings);
    return mustReconnect;
  }

  #isPingFresh = () => this.ping >= Date.now();

  async #ping() {
    try {
      const answer = await this.fetch("ping", {}, { timeout: PING_TIMEOUT_MS });
      this.ping = Date.now() + SUCCESS_TTL_MS;
      this.successping = true;
      this.pingerror = false;
      this.session = answer.session;
      this.currentBlock = Math.max(this.currentBlock, answer.height ?? 0);
      if (!this.current && answer.node && !this.#client.get.fixednode()) this.current = { key: answer.node };
      return answer;
    } catch (failure) {
      this.ping = Date.now() + FAILURE_TTL_MS;
      this.pingerror = true;
      throw failure;
    }
  }
}
