import { randomBytes } from "node:crypto";
import { ECPair } from "#entities/platform/chain/index";
import { accountFromKey, accountFromPhrase, type DevnetAccount } from "../accounts.ts";
import type { ReceivedCall } from "./callLog.ts";
import type { Failure } from "./disturbances.ts";
import { followMany, writeMany } from "./crowds.ts";
import { writeEveryKind } from "./everyKind.ts";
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
  /** Several outputs share them; 1 when none are given. */
  coins?: number;
}

/** What tests and a person at the keyboard may do to the platform. Proxies are counted from 0. */
export interface PlatformControls {
  /** Mines blocks at once and gives the new height. */
  mine(blocks?: number): number;
  /** Whether blocks come by themselves: soon after a transaction, and every minute. */
  autoMine(on: boolean): void;
  /** To an address or a profile's name; gives the transaction id. */
  giveCoins(to: string, coins: number): string;
  /** An account with a profile, its chat keys and coins, mined at once. */
  createAccount(account: NewAccount): DevnetAccount;
  /** Writes a record in somebody's name (a post, a comment, who follows whom) and gives its transaction id. */
  publish(author: string, kind: string, data: Record<string, unknown>, time?: number): string;
  /** Puts a picture, in Base64, on the image host and gives its address. */
  hostPicture(file: string): string;
  /** A new channel with a post of every kind; gives its address. */
  writeEveryKind(): string;
  /** So many more posts, an hour apart, by the account of that address or name; gives its address. */
  writeMany(author: string, posts: number): string;
  /** The reader follows so many new channels, each with one post. */
  followMany(reader: string, channels: number): void;
  /** Seconds by which the nodes' clock is ahead. */
  shiftClock(seconds: number): void;
  /** The answer to every captcha from now on; an empty text brings back random ones. */
  fixCaptcha(solution: string): void;

  /** The next calls of a node method or proxy path ("*" for any) fail. */
  fail(call: string, failure?: Failure, times?: number): void;
  delay(call: string, milliseconds: number, times?: number): void;
  /** The next calls never get an answer. */
  hang(call: string, times?: number): void;
  /** The next calls get this answer. */
  answer(call: string, data: unknown, times?: number): void;
  /** One proxy gives this answer from now on, or what a function makes of the true one; the others stay honest. */
  lie(proxy: number, call: string, answer: unknown): void;
  /** Forgets the disturbances above. */
  calm(): void;
  /** The nodes forget a transaction that waits for its block. */
  drop(txid: string): void;
  stopProxy(index: number): Promise<void>;
  startProxy(index: number): Promise<void>;
  /** A stopped node refuses its calls; its proxy still answers. */
  stopNode(index: number): void;
  startNode(index: number): void;
  dropSockets(): void;
  /** Tells an address or a profile's name of something, as its notification sockets do. */
  notify(to: string, notice: object): void;

  /** Received calls, oldest first; those that nobody knows; and what else seemed wrong. */
  calls: ReceivedCall[];
  unknownCalls: string[];
  warnings: string[];
}

export function createControls(network: Network, proxies: Proxy[], miner: Miner, images: ImageHost): PlatformControls {
  const { chain, registration, disturbances, log, nodes, stoppedNodes } = network;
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
    publish: (author, kind, data, time) => chain.publish(author, { kind, data }, time),
    hostPicture: images.keep,
    writeEveryKind: () => writeEveryKind(controls),
    writeMany(author, posts) {
      writeMany(chain, addressOf(author), posts);
      return addressOf(author);
    },
    followMany: (reader, channels) => followMany(chain, addressOf(reader), channels),
    shiftClock: (seconds) => void (chain.clockShift = seconds),
    fixCaptcha: (solution) => void (registration.fixedSolution = solution),

    fail: (call, failure = {}, times = 1) => disturbances.add({ call, failure, times }),
    delay: (call, delay, times = 1) => disturbances.add({ call, delay, times }),
    hang: (call, times = 1) => disturbances.add({ call, silent: true, times }),
    answer: (call, answer, times = 1) => disturbances.add({ call, answer, times }),
    lie: (proxy, call, answer) =>
      void proxies[proxy].lies.set(call, typeof answer === "function" ? (answer as () => unknown) : () => answer),
    calm() {
      disturbances.clear();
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
