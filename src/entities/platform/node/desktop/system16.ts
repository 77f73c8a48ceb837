import type { PlatformApp } from "../platformApp";
import { desktopIpc, IpcRequests } from "./ipc";
import { WssDummy } from "./wssDummy";

interface Proxy {
  fetchauth(path: string, data: object): Promise<any>;
}

/** A proxy regularly reports its settings and state. */
interface Tick {
  settings?: object;
  state?: object;
}

interface LocalRequest {
  action?: string;
  path?: string;
  wss?: true;
  data: unknown;
}

type TickListener = (settings: object, state: object | undefined, hasNewSettings: boolean) => void;

/**
 * The management of a proxy by its owner: requests that change it, and its regular reports. If the desktop shell runs the
 * proxy on this device, all other requests go through here, too, since the page reaches it only through the shell.
 */
export class System16 {
  /** Listeners by name. */
  readonly clbks: { tick: Record<string, TickListener> } = { tick: {} };
  readonly wssdummy = new WssDummy(this);
  readonly #app: Pick<PlatformApp, "user">;
  readonly #proxy?: Proxy | null;
  /** Whether the proxy runs on this device. */
  readonly #isLocal: boolean;
  readonly #requests = new IpcRequests("proxy-message");
  #settings = "";

  constructor(app: Pick<PlatformApp, "user">, proxy?: Proxy | null, isLocal = false) {
    this.#app = app;
    this.#proxy = proxy;
    this.#isLocal = Boolean(desktopIpc) && isLocal;
  }

  async request(action: string, data: object = {}): Promise<any> {
    if (this.#isLocal) return this.#send({ action, data });
    if (!this.#proxy) throw "proxy";
    return this.#proxy.fetchauth("manage", { action, data });
  }

  readonly api = { get: { settings: (): Promise<any> => this.request("get.settings") } };

  rpc = (method: string, parameters?: object, options: object = {}): Promise<any> =>
    this.#send({ path: "/rpc/*", data: { method, parameters, options } }, method);

  fetch = (path: string, data: object = {}): Promise<any> => this.#send({ path: `/${path}`, data });

  wsssend = (message: unknown): Promise<any> => this.#send({ wss: true, data: message });

  /** Socket messages that are texts are not signed. */
  #send(message: LocalRequest, method?: string): Promise<any> {
    const { data } = message;
    const signed = typeof data === "object" ? { ...data, ...this.#signature() } : data;
    return this.#requests.send({ ...message, data: signed }, method);
  }

  /** Without a user, or when signing fails, the request is sent unsigned, and the proxy may refuse it. */
  #signature(): { signature?: unknown } {
    const { user } = this.#app;
    try {
      return user.getstate?.() === 1 ? { signature: user.signature?.() } : {};
    } catch (error) {
      console.warn("[desktop] a request could not be signed:", error);
      return {};
    }
  }

  /** Reports the proxy's state to the listeners. A remote proxy sends it through its notification socket. */
  tick(message?: (Tick & { data?: Tick }) | null): void {
    const tick = message?.data ?? message;
    if (!tick) return;
    const settings = tick.settings ?? {};
    const text = JSON.stringify(settings);
    const hasNewSettings = text !== this.#settings;
    this.#settings = text;
    for (const listener of Object.values(this.clbks.tick)) listener(settings, tick.state, hasNewSettings);
  }

  readonly #onTick = (_event: unknown, message: Tick) => this.tick(message);
  readonly #onSocketMessage = (_event: unknown, data: unknown) => this.wssdummy.recieve(data);

  listen(): void {
    if (!this.#isLocal) return;
    this.#requests.listen();
    desktopIpc!.on("proxy-message-tick", this.#onTick);
    desktopIpc!.on("wssdummy", this.#onSocketMessage);
  }

  stop(): void {
    if (!this.#isLocal) return;
    this.#requests.stop();
    desktopIpc!.off("proxy-message-tick", this.#onTick);
    desktopIpc!.off("wssdummy", this.#onSocketMessage);
  }
}
