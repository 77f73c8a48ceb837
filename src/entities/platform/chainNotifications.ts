/**
 * Receives the platform's notifications through a WebSocket: new blocks, transactions of the signed-in address and
 * changed profiles. Missed ones are fetched after every connect and when the page returns to the foreground. When
 * everything has to go through Tor, which sockets can't use, the notifications are polled.
 */
import { watch } from "vue";
import { torIsRequired } from "#shared/native/torChoice";
import type { RequestSignature } from "./legacyApp";
import type { Api } from "./legacy";
import { asRecord, type NodeRecord } from "./nodeFields";
import { ReconnectingSocket } from "./reconnectingSocket";

export interface ChainNotificationOptions {
  address: string;
  deviceId: string;
  getSignature(): RequestSignature | null;
  getApi(): Api | null;
  getLastKnownBlock(): number;
  handlers: {
    onBlock(height: number): void;
    /** `node` is the key of the node that has it. */
    onTransaction(txid: string, node?: string): void;
    /** The profile of that address has changed. */
    onUserInfo(address: string): void;
  };
}

const CONTROL_TYPES = new Set(["proxy-message-tick", "changenode", "proxy-settings-changed"]);
const MAX_SEEN = 10_000;
const POLL_INTERVAL_MS = 60_000;
const CATCH_UP_INTERVAL_MS = 120_000;
const MAX_MISSED = 30;

const number = (value: unknown) => (typeof value === "number" ? value : undefined);

export class BlockchainSocketClient {
  private socket: ReconnectingSocket | null = null;
  private options: ChainNotificationOptions | null = null;
  private readonly seen = new Set<string>();
  private lastBlockHeight = 0;
  private lastCatchUp = 0;
  private unwatch = () => {};
  private pollTimer: ReturnType<typeof setInterval> | undefined;
  private focusTimer: ReturnType<typeof setTimeout> | undefined;

  start(options: ChainNotificationOptions): void {
    if (this.options?.address === options.address) return;
    this.stop();
    if (!options.getApi()) return console.warn("[blockchain-ws] start aborted: SDK Api not ready");
    if (!options.getSignature()) return console.warn("[blockchain-ws] start aborted: signature not available");
    this.options = options;
    this.lastBlockHeight = options.getLastKnownBlock();
    this.unwatch = watch(torIsRequired, (required) => (required ? this.poll() : this.listen()), { immediate: true });
    document.addEventListener("visibilitychange", this.onVisibility);
  }

  private poll(): void {
    this.socket?.close();
    this.socket = null;
    this.pollTimer = setInterval(() => void this.catchUp(true), POLL_INTERVAL_MS);
    void this.catchUp(true);
  }

  private listen(): void {
    clearInterval(this.pollTimer);
    this.socket = new ReconnectingSocket(() => this.resolveUrl(), {
      onOpen: () => this.register(),
      onMessage: (message) => this.handleMessage(message),
      onClose: () => console.info("[blockchain-ws] disconnected"),
      onError: (error) => console.warn("[blockchain-ws] socket error:", error),
    });
    this.socket.start();
  }

  stop(): void {
    this.unwatch();
    clearInterval(this.pollTimer);
    clearTimeout(this.focusTimer);
    this.focusTimer = undefined;
    document.removeEventListener("visibilitychange", this.onVisibility);
    this.socket?.close();
    this.socket = null;
    this.options = null;
    this.seen.clear();
  }

  isConnected(): boolean {
    return this.socket?.isOpen() ?? false;
  }

  private readonly onVisibility = () => {
    if (document.visibilityState !== "visible" || this.focusTimer) return;
    this.focusTimer = setTimeout(() => {
      this.focusTimer = undefined;
      void this.catchUp(false);
    }, 1000);
  };

  private async resolveUrl(): Promise<string | undefined> {
    const api = this.options?.getApi();
    if (!api) return undefined;
    try {
      await api.rpc("getnodeinfo"); // finds out whether the proxy responds
      await api.changeProxyIfNeed(); // a socket to an unresponsive proxy would hang for minutes
      return (await api.get.currentwss()).url;
    } catch (error) {
      console.warn("[blockchain-ws] no proxy to connect to:", error);
    }
    return undefined;
  }

  private register(): void {
    const { address, deviceId, getSignature, getLastKnownBlock } = this.options!;
    const signature = getSignature();
    if (!signature) {
      console.warn("[blockchain-ws] open: signature unavailable, closing");
      this.socket?.close();
      return;
    }
    const registration = { signature, address, device: deviceId, block: getLastKnownBlock(), node: null };
    if (this.socket?.send(registration)) {
      console.info("[blockchain-ws] connected and registered for", address);
      void this.catchUp(true);
    } else console.warn("[blockchain-ws] failed to send registration");
  }

  private handleMessage(json: string): void {
    let message: NodeRecord;
    try {
      message = asRecord(JSON.parse(json));
    } catch {
      console.warn("[blockchain-ws] invalid JSON payload");
      return;
    }
    if (!CONTROL_TYPES.has(message.type as string)) this.dispatch(message);
  }

  private dispatch(message: NodeRecord): void {
    if (!this.options || !this.remember(message)) return;
    const { onBlock, onTransaction, onUserInfo } = this.options.handlers;
    const { msg, mesType, addrFrom } = message;
    const isUntypedTransaction = !msg && !mesType && message.vin && message.vout;
    try {
      if (msg === "new block" || msg === "newblocks") {
        const height = number(message.height) ?? number(message.block) ?? 0;
        onBlock(height);
        // not beyond the verified height, since missed notifications are fetched from here
        this.lastBlockHeight = Math.max(this.lastBlockHeight, Math.min(height, this.options.getLastKnownBlock()));
      } else if (msg === "transaction" || isUntypedTransaction) {
        onTransaction(String(message.txid), typeof message.node === "string" ? message.node : undefined);
      } else if (msg === "event" && mesType === "userInfo" && addrFrom && typeof addrFrom === "string") {
        onUserInfo(addrFrom);
      }
    } catch (error) {
      console.warn("[blockchain-ws] handler threw:", error);
    }
  }

  /**
   * Returns false for a notification that is known already, since the socket and a catch-up may both deliver it. A change
   * of the user's own profile arrives as a transaction and as an event, which are different notifications.
   */
  private remember({ msg, txid }: NodeRecord): boolean {
    if (typeof txid !== "string") return true;
    const notice = msg === "event" ? `event ${txid}` : txid;
    if (this.seen.has(notice)) return false;
    this.seen.add(notice);
    // a set keeps its entries in the order of insertion
    if (this.seen.size > MAX_SEEN) this.seen.delete(this.seen.values().next().value!);
    return true;
  }

  private async catchUp(force: boolean): Promise<void> {
    const options = this.options;
    if (!options || (!force && Date.now() - this.lastCatchUp < CATCH_UP_INTERVAL_MS)) return;
    const api = options.getApi();
    const fromBlock = this.lastBlockHeight || options.getLastKnownBlock();
    if (!api || !fromBlock) return;

    let missed: unknown;
    try {
      missed = await api.rpc("getmissedinfo", [options.address, fromBlock, MAX_MISSED]);
    } catch (error) {
      console.warn("[blockchain-ws] getmissedinfo failed:", error);
    }
    if (this.options !== options) return;
    this.lastCatchUp = Date.now();
    if (!Array.isArray(missed) || !missed.length) return;
    const [block, ...notices] = missed.map(asRecord);
    this.dispatch({ ...block, msg: "newblocks" });
    notices.sort((a, b) => (number(b.nblock) ?? 0) - (number(a.nblock) ?? 0));
    for (const notice of notices) this.dispatch(notice);
  }
}
