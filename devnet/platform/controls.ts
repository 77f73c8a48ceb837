import { randomBytes } from "node:crypto";
import { ECPair } from "#entities/platform/chain/index";
import { accountFromKey, accountFromPhrase, type DevnetAccount } from "../accounts.ts";
import type { ReceivedCall } from "./callLog.ts";
import type { Failure } from "./faults.ts";
import { followMany, writeMany } from "./bulkData.ts";
import { createSampleChannel } from "./sampleChannel.ts";
import type { ImageHost } from "./imageHost.ts";
import type { Miner } from "./miner.ts";
import type { Network, Proxy } from "./proxy.ts";
import { COIN } from "./transactions.ts";

interface NewAccount {
  /** Recovery phrase, or a private key in hexadecimal; a new key when none is given. */
  secret?: string;
  name: string;
  about?: string;
  /** Address of a picture. */
  image?: string;
  /** The balance, split into several outputs; 1 by default. */
  coins?: number;
}

/** Controls of the platform for tests and developers. The index of the first proxy or node is 0. */
export interface PlatformControls {
  /** Mines blocks at once and returns the new height. */
  mine(blocks?: number): number;
  /** Turns automatic mining on or off: after each transaction, and every minute. */
  autoMine(on: boolean): void;
  /** `to` is an address or a profile's name. Returns the transaction id. */
  giveCoins(to: string, coins: number): string;
  /** Creates an account with a profile, chat keys and coins, and mines a block with them. */
  createAccount(account: NewAccount): DevnetAccount;
  /**
   * Publishes a record in an account's name, such as a post, comment or subscription. `author` is an address or a profile's
   * name. Returns the transaction id.
   */
  publish(author: string, kind: string, data: Record<string, unknown>, time?: number): string;
  /** Uploads a picture, in Base64, to the image host and returns its address. */
  hostPicture(file: string): string;
  /** Creates a channel with a post of every kind and returns its address. */
  createSampleChannel(): string;
  /** Publishes this many posts, an hour apart. `author` is an address or name. Returns the address. */
  writeMany(author: string, posts: number): string;
  /** Creates this many channels with one post each, and lets the reader follow them. */
  followMany(reader: string, channels: number): void;
  /** Sets the seconds by which the nodes' clock is ahead. */
  shiftClock(seconds: number): void;
  /** Sets the solution of all new captchas. With an empty string they are random again. */
  fixCaptcha(solution: string): void;

  /** The next calls of a node method or proxy path fail; "*" matches any. */
  fail(call: string, failure?: Failure, times?: number): void;
  delay(call: string, milliseconds: number, times?: number): void;
  /** The next calls get no response. */
  hang(call: string, times?: number): void;
  /** The next calls return this data. */
  answer(call: string, data: unknown, times?: number): void;
  /** One proxy returns false data until `clearFaults`. `answer` is the data, or a function that changes the true data. */
  lie(proxy: number, call: string, answer: unknown): void;
  /** Ends all faults above. */
  clearFaults(): void;
  /** Removes a transaction from the mempool. */
  drop(txid: string): void;
  stopProxy(index: number): Promise<void>;
  startProxy(index: number): Promise<void>;
  /** Calls to a stopped node fail, but its proxy still responds. */
  stopNode(index: number): void;
  startNode(index: number): void;
  dropSockets(): void;
  /** Sends a message over the notification sockets. `to` is an address or a profile's name. */
  notify(to: string, notice: object): void;

  /** Received calls, calls of unknown methods, and warnings, oldest first. */
  calls: ReceivedCall[];
  unknownCalls: string[];
  warnings: string[];
}

export function createControls(network: Network, proxies: Proxy[], miner: Miner, images: ImageHost): PlatformControls {
  const { chain, registration, faults, log, nodes, stoppedNodes } = network;
  const addressOf = (person: string) => {
    const address = chain.social.byName(person)?.address ?? person;
    if (address.length <= 20) throw new Error(`nobody is called ${person}`); // too short for an address
    return address;
  };
  const controls: PlatformControls = {
    mine(blocks = 1) {
      for (let i = 0; i < blocks; i++) chain.mine();
      return chain.height;
    },
    autoMine: (on) => (on ? miner.start() : miner.stop()),
    giveCoins: (to, coins) => chain.pay(addressOf(to), [Math.round(coins * COIN)]),
    createAccount({ secret, name, about = "", image = "", coins = 1 }) {
      const account = secret?.includes(" ")
        ? accountFromPhrase(secret)
        : accountFromKey(secret ?? randomBytes(32).toString("hex"));
      chain.keys.set(account.address, ECPair.fromPrivateKey(Buffer.from(account.privateKey, "hex")));
      const profile = { n: name, l: "en", a: about, s: "", i: image, b: "[]", r: "", k: account.chatKeys.join(",") };
      controls.publish(account.address, "userInfo", profile);
      chain.pay(
        account.address,
        Array.from({ length: 5 }, () => Math.round((coins * COIN) / 5)),
      );
      chain.mine();
      return account;
    },
    publish: (author, kind, data, time) => chain.publish(addressOf(author), { kind, data }, time),
    hostPicture: images.store,
    createSampleChannel: () => createSampleChannel(controls),
    writeMany(author, posts) {
      writeMany(chain, addressOf(author), posts);
      return addressOf(author);
    },
    followMany: (reader, channels) => followMany(chain, addressOf(reader), channels),
    shiftClock: (seconds) => void (chain.clockShift = seconds),
    fixCaptcha: (solution) => void (registration.fixedSolution = solution),

    fail: (call, failure = {}, times = 1) => faults.add({ call, failure, times }),
    delay: (call, delay, times = 1) => faults.add({ call, delay, times }),
    hang: (call, times = 1) => faults.add({ call, silent: true, times }),
    answer: (call, answer, times = 1) => faults.add({ call, answer, times }),
    lie: (proxy, call, answer) =>
      void proxies[proxy].lies.set(call, typeof answer === "function" ? (answer as () => unknown) : () => answer),
    clearFaults() {
      faults.clear();
      for (const { lies } of proxies) lies.clear();
    },
    drop: (txid) => chain.drop(txid),
    stopProxy: (index) => proxies[index].stop(),
    startProxy: (index) => proxies[index].start(),
    stopNode: (index) => void stoppedNodes.add(nodes[index]),
    startNode: (index) => void stoppedNodes.delete(nodes[index]),
    dropSockets: () => proxies.forEach((proxy) => proxy.dropSockets()),
    notify: (to, notice) => proxies.forEach((proxy) => proxy.notify(addressOf(to), notice)),

    calls: log.calls,
    unknownCalls: log.unknownCalls,
    warnings: log.warnings,
  };
  return controls;
}
