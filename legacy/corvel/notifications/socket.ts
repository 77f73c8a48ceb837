/**
 * The older client's socket to a proxy, which reports new blocks and notifications for the account. Missed notifications are
 * requested at the start and after each connect.
 */
import type { KeyPair } from "#entities/platform/chain/index";
import type { WssDummy } from "#entities/platform/node/desktop/wssDummy";
import type { Proxy16 } from "#entities/platform/node/proxy16";
import { ReconnectingSocket } from "#entities/platform/reconnectingSocket";
import type { AppNotification } from "../sdk/social/notifications";
import { Dispatcher } from "./dispatch";

interface Address {
  kp: KeyPair;
  /** 0 for the main address, or the number of a wallet address. */
  n: number;
}
type OnRegistered = (isRegistered: boolean) => void;

const REGISTRATION_TIMEOUT_MS = 2000;
/** Without a new block for this time, notifications may have been missed. */
const MAX_BLOCK_INTERVAL_MS = 120_000;

const page = globalThis as { _OpenApi?: boolean; _Node?: unknown };
const warn = (error: unknown) => console.warn("[corvel] notifications:", error);

export class WSn extends Dispatcher {
  /** Addresses that are registered on this connection. */
  connected: Record<string, true> = {};
  online = false;
  onlineCheck = false;
  loadingMissed = false;
  #socket?: ReconnectingSocket | WssDummy;
  /** The proxy whose settings and status are watched. */
  #proxy?: Proxy16;
  /** Callers that wait for the registration of an address. */
  #waiting = new Map<string, Set<OnRegistered>>();
  /** The first request for missed notifications doesn't wait for the socket, since some networks block sockets. */
  #initialCatchUp = Promise.resolve();

  init = (done?: () => void): void => {
    if (page._OpenApi) return done?.();
    this.isEnded = false;
    this.online = Boolean(page._Node || globalThis.navigator?.onLine);
    this.onlineCheck = this.online;
    this.hideallnotificationsel = document.querySelector("#hideallnotificationsel");
    this.reconnect();
    this.#initialCatchUp = this.#catchUp(true);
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
        if (!socket.isClosed()) this.#watchProxy(used);
        return url;
      },
      { onOpen: this.#onOpen, onMessage: this.#onMessage, onClose: () => {}, onError: warn },
    );
    this.#socket = socket;
    socket.start();
  };

  /** The desktop shell passes on the messages of its local proxy. */
  #connectLocally(proxy: Proxy16): void {
    const { wssdummy } = proxy.system;
    this.#socket = wssdummy;
    this.#watchProxy(proxy);
    wssdummy.onmessage = (data) => this.#onMessage((data as { data?: unknown })?.data ?? data);
    wssdummy.onopen = this.#onOpen;
    wssdummy.init();
  }

  #watchProxy(proxy?: Proxy16): void {
    delete this.#proxy?.clbks.changed.wss;
    this.#proxy = proxy;
    if (proxy) proxy.clbks.changed.wss = this.reconnect;
  }

  close = (): void => {
    const socket = this.#socket;
    this.#socket = undefined;
    this.#watchProxy();
    this.connected = {};
    for (const address of this.#waiting.keys()) this.#endRegistration(address, false);
    socket?.close();
  };

  /** After a sign-out. Results of running requests are dropped. */
  destroy = (): void => {
    this.isEnded = true;
    this.close();
    this.destroyMessages();
    this.loadingMissed = false;
  };
  removeAccount = (): void => this.destroy();

  /** The message is lost if there is no connection. */
  send = (text: string): void => void this.#socket?.send(text);

  #onOpen = (): void => {
    this.connected = {};
    // requested again, since the answer to the first request may be older than this connection
    const catchUp = () => void this.#initialCatchUp.then(() => this.#catchUp(true));
    this.platform.app.user.isState((isSignedIn) => isSignedIn && this.addAccount(undefined, catchUp));
  };
  #catchUp = (isInitial?: boolean): Promise<void> =>
    this.getMissed(isInitial).catch((error: unknown) => {
      if (!this.isEnded) warn(error);
    });

  #onMessage = (data: unknown): void => {
    let message = data as (AppNotification & { data?: any }) | null;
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

  addAccount = (keyPair = this.platform.app.user.keys?.(), done?: OnRegistered, proxy?: Proxy16): void =>
    keyPair ? this.addAddresses([{ kp: keyPair, n: 0 }], done, proxy) : done?.(false);

  /** Registers the addresses one after the other. Calls back with whether any of them was registered. */
  addAddresses = (addresses: Address[], done?: OnRegistered, proxy?: Proxy16): void => {
    const [first, ...others] = addresses;
    if (!first) return done?.(false);
    this.addAddress(
      first.kp,
      first.n,
      (isRegistered) => this.addAddresses(others, (isAnyRegistered) => done?.(isRegistered || isAnyRegistered), proxy),
      proxy,
    );
  };

  addAddress = (keyPair: KeyPair, n: number, done?: OnRegistered, proxy = this.#proxy): void => {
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

  /** Waits until the proxy confirms the registration. */
  wait = (address: string, done: OnRegistered = () => {}): void => {
    const waiting = this.#waiting.get(address) ?? new Set();
    waiting.add(done);
    this.#waiting.set(address, waiting);
    setTimeout(() => {
      if (waiting.delete(done)) done(false);
    }, REGISTRATION_TIMEOUT_MS);
  };

  acknowledge = (address: string): void => {
    this.connected[address] = true;
    this.#endRegistration(address, true);
  };

  #endRegistration(address: string, isRegistered: boolean): void {
    const waiting = this.#waiting.get(address) ?? new Set();
    this.#waiting.delete(address);
    for (const done of waiting) {
      waiting.delete(done);
      done(isRegistered);
    }
  }

  removeAddress = (address: string): void => {
    this.send(JSON.stringify({ msg: "unsubscribe", addr: address }));
    delete this.connected[address];
    this.#endRegistration(address, false);
  };
  removeAddresses = (addresses: object): void => Object.keys(addresses).forEach(this.removeAddress);

  #sendLogs = (action: "subscribe.logs" | "unsubscribe.logs"): void => {
    const { user } = this.platform.app;
    this.send(JSON.stringify({ signature: user.signature?.(), address: user.address.value, action }));
  };
  readonly subscribe = { logs: () => this.#sendLogs("subscribe.logs") };
  readonly unsubscribe = { logs: () => this.#sendLogs("unsubscribe.logs") };

  // ---- missed notifications ----

  /** Only one request runs at a time. Later ones are needed only if no block came for a while, or if the last one failed. */
  getMissed = async (isInitial?: boolean): Promise<void> => {
    const { lastblocktime, sdk } = this.platform;
    const { notifications } = sdk;
    const lacksBlocks = lastblocktime && Date.now() - lastblocktime.getTime() >= MAX_BLOCK_INTERVAL_MS;
    const isDue = isInitial || lacksBlocks || notifications.missingFrom;
    if (this.isEnded || this.loadingMissed || !isDue) return;
    this.loadingMissed = true;
    notifications.missingFrom ??= notifications.storage.block; // a new block raises `storage.block`
    try {
      this.platform.lasttimecheck = null; // forces a new request for the height
      await sdk.node.get.timepr();
      const missed = await sdk.missed.get(notifications.missingFrom || this.platform.currentBlock);
      if (this.isEnded) return;
      notifications.missingFrom = undefined;
      this.messageHandler(missed.block, () =>
        missed.notifications?.forEach((notification) => this.messageHandler(notification)),
      );
    } finally {
      this.loadingMissed = false;
    }
  };
}
