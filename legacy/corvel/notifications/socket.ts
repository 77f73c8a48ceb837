/**
 * The older client's connection to a proxy that tells of blocks and of what concerns the account. What came while nobody
 * listened is asked for at the start and after each connect.
 */
import type { KeyPair } from "#entities/platform/chain/index";
import type { WssDummy } from "#entities/platform/node/desktop/wssDummy";
import type { Proxy16 } from "#entities/platform/node/proxy16";
import { ReconnectingSocket } from "#entities/platform/reconnectingSocket";
import type { Notice } from "../sdk/social/notifications";
import { Dispatcher } from "./dispatch";

interface Address {
  kp: KeyPair;
  /** 0 for the main address, else that of the wallet with this number. */
  n: number;
}
type Answer = (isRegistered: boolean) => void;

const REGISTRATION_MS = 2000;
/** While blocks arrive, nothing is missed. */
const QUIET_MS = 120_000;

const page = globalThis as { _OpenApi?: boolean; _Node?: unknown };
const warn = (error: unknown) => console.warn("[corvel] notices:", error);

export class WSn extends Dispatcher {
  /** Addresses that the proxy has taken on this connection. */
  connected: Record<string, true> = {};
  online = false;
  onlineCheck = false;
  loadingMissed = false;
  #socket?: ReconnectingSocket | WssDummy;
  /** Whose settings are followed. */
  #proxy?: Proxy16;
  /** By address: who waits for its registration. */
  #waiting = new Map<string, Set<Answer>>();
  /** The catch-up that waits for no socket: some networks let none through. */
  #first = Promise.resolve();

  init = (done?: () => void): void => {
    if (page._OpenApi) return done?.();
    this.isEnded = false;
    this.onlineCheck = this.online = Boolean(page._Node || globalThis.navigator?.onLine);
    this.hideallnotificationsel = document.querySelector("#hideallnotificationsel");
    this.reconnect();
    this.#first = this.#catchUp(true);
    done?.();
  };

  reconnect = (): void => {
    if (this.isEnded) return;
    this.close();
    const proxy = this.platform.app.api.get.current();
    if (proxy?.direct) return this.#connectLocally(proxy);
    const socket: ReconnectingSocket = new ReconnectingSocket(
      async () => {
        const { url, proxy: used } = await this.platform.app.api.get.currentwss();
        if (!socket.isClosed()) this.#follow(used);
        return url;
      },
      { onOpen: this.#onOpen, onMessage: this.#receive, onClose: () => {}, onError: warn },
    );
    this.#socket = socket;
    socket.start();
  };

  /** The desktop shell hands on what the proxy beside the page tells. */
  #connectLocally(proxy: Proxy16): void {
    const { wssdummy } = proxy.system;
    this.#socket = wssdummy;
    this.#follow(proxy);
    wssdummy.onmessage = (data) => this.#receive((data as { data?: unknown })?.data ?? data);
    wssdummy.onopen = this.#onOpen;
    wssdummy.init();
  }

  #follow(proxy?: Proxy16): void {
    delete this.#proxy?.clbks.changed.wss;
    this.#proxy = proxy;
    if (proxy) proxy.clbks.changed.wss = this.reconnect;
  }

  close = (): void => {
    const socket = this.#socket;
    this.#socket = undefined;
    this.#follow();
    this.connected = {};
    for (const address of this.#waiting.keys()) this.#answer(address, false);
    socket?.close();
  };

  /** The account has gone, and with it all that is still on its way. */
  destroy = (): void => {
    this.isEnded = true;
    this.close();
    this.destroyMessages();
    this.loadingMissed = false;
  };
  removeAccount = (): void => this.destroy();

  /** Lost while there is no connection. */
  send = (text: string): void => void this.#socket?.send(text);

  #onOpen = (): void => {
    this.connected = {};
    const catchUp = () => void this.#first.then(() => this.#catchUp(true)); // what came since is in no answer yet
    this.platform.app.user.isState((isSignedIn) => isSignedIn && this.addAccount(undefined, catchUp));
  };
  #catchUp = (isInitial?: boolean): Promise<void> =>
    this.getMissed(isInitial).catch((error: unknown) => void (this.isEnded || warn(error)));

  #receive = (data: unknown): void => {
    let message = data as (Notice & { data?: any }) | null;
    try {
      if (typeof data === "string") message = JSON.parse(data || "{}");
    } catch (error) {
      return warn(error);
    }
    if (typeof message !== "object" || !message) return;
    if (message.type === "proxy-message-tick") this.#proxy?.system.tick(message.data);
    else if (message.type === "proxy-settings-changed") this.#proxy?.changed(message.data);
    else if (message.type !== "changenode") {
      this.messageHandler(message);
      if (this.platform.sdk.notifications.missingFrom) void this.#catchUp();
    }
  };

  // ---- addresses ----

  addAccount = (keyPair = this.platform.app.user.keys?.(), done?: Answer, proxy?: Proxy16): void =>
    keyPair ? this.addAddresses([{ kp: keyPair, n: 0 }], done, proxy) : done?.(false);

  /** One after the other. Tells whether any was taken. */
  addAddresses = (addresses: Address[], done?: Answer, proxy?: Proxy16): void => {
    const [first, ...others] = addresses;
    if (!first) return done?.(false);
    this.addAddress(
      first.kp,
      first.n,
      (isTaken) => this.addAddresses(others, (areTaken) => done?.(isTaken || areTaken), proxy),
      proxy,
    );
  };

  addAddress = (keyPair: KeyPair, n: number, done?: Answer, proxy = this.#proxy): void => {
    const { app, currentBlock, sdk } = this.platform;
    const payment = n ? sdk.address.wallet(n, keyPair.privateKey!) : sdk.address.hvra(keyPair.publicKey);
    const address = payment!.address!;
    if (this.connected[address]) return done?.(true);
    this.wait(address, done);
    this.send(
      JSON.stringify({
        signature: app.user.signature?.(),
        address,
        device: app.options.device,
        block: currentBlock || 0,
        node: proxy?.current?.key ?? null,
      }),
    );
  };

  /** For the proxy's word that it has taken the address. */
  wait = (address: string, done: Answer = () => {}): void => {
    const waiting = this.#waiting.get(address) ?? new Set();
    this.#waiting.set(address, waiting.add(done));
    setTimeout(() => waiting.delete(done) && done(false), REGISTRATION_MS);
  };

  acknowledge = (address: string): void => {
    this.connected[address] = true;
    this.#answer(address, true);
  };

  #answer(address: string, isTaken: boolean): void {
    const waiting = this.#waiting.get(address) ?? new Set();
    this.#waiting.delete(address);
    for (const done of waiting) {
      waiting.delete(done);
      done(isTaken);
    }
  }

  removeAddress = (address: string): void => {
    this.send(JSON.stringify({ msg: "unsubscribe", addr: address }));
    delete this.connected[address];
    this.#answer(address, false);
  };
  removeAddresses = (addresses: object): void => Object.keys(addresses).forEach(this.removeAddress);

  #sendLogs = (action: "subscribe.logs" | "unsubscribe.logs"): void => {
    const { user } = this.platform.app;
    this.send(JSON.stringify({ signature: user.signature?.(), address: user.address.value, action }));
  };
  readonly subscribe = { logs: () => this.#sendLogs("subscribe.logs") };
  readonly unsubscribe = { logs: () => this.#sendLogs("unsubscribe.logs") };

  // ---- what was missed ----

  /** At most once at a time. Later ones only when no block has come for a while, or the last one has failed. */
  getMissed = async (isInitial?: boolean): Promise<void> => {
    const { lastblocktime, sdk } = this.platform;
    const { notifications } = sdk;
    const isQuiet = lastblocktime && Date.now() - lastblocktime.getTime() >= QUIET_MS;
    const isDue = isInitial || isQuiet || notifications.missingFrom;
    if (this.isEnded || this.loadingMissed || !isDue) return;
    this.loadingMissed = true;
    notifications.missingFrom ??= notifications.storage.block; // the next block raises that
    try {
      this.platform.lasttimecheck = null; // a block may have come since
      await sdk.node.get.timepr();
      const missed = await sdk.missed.get(notifications.missingFrom || this.platform.currentBlock);
      if (this.isEnded) return;
      notifications.missingFrom = undefined;
      this.messageHandler(missed.block, () => missed.notifications?.forEach((notice) => this.messageHandler(notice)));
    } finally {
      this.loadingMissed = false;
    }
  };
}
