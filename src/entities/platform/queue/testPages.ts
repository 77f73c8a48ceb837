/** For tests: pages with a queue each and a common storage, against a chain that checks transactions like a node. */
import { afterEach, beforeEach, vi } from "vitest";
import { Chain } from "../../../../devnet/platform/chain";
import { NodeError } from "../../../../devnet/platform/errors";
import { callNode } from "../../../../devnet/platform/nodeMethods";
import { bitcoin } from "#entities/platform/chain/index";
import type { Proxy16 } from "#entities/platform/node/index";
import type { NodeClient, QueueApp } from "./page";
import { Actions } from "./queue";

const keyPair = bitcoin.ECPair.fromPrivateKey(new Uint8Array(32).fill(7));
export const address = bitcoin.payments.p2pkh({ pubkey: keyPair.publicKey }).address!;

export let chain: Chain;
export let storage: Map<string, string>;
/**
 * Replaces the answers to the next calls of a method. Each function gets the original call. "proof" is the raw
 * transaction, which is fetched before one of its outputs is spent.
 */
export let disturb: Record<string, ((call: () => unknown) => unknown)[]>;
export let calls: string[];
/** There is a second node while this has an `answer`. `call` returns what an honest node would. */
export let second: { answer?: (method: string, call: () => unknown, parameters: unknown[]) => unknown };
let queues: Actions[];

const unavailable = () => Promise.reject(new Error("no such screen"));

/** Opens a page: a new queue with the shared storage. */
export function openPage(): Actions {
  const app: QueueApp = {
    user: { address: { value: address }, keys: () => keyPair },
    platform: {
      sdk: { syncStorage: { on: () => {} }, addresses: { storage: { addresses: [] } } },
      ui: { captcha: unavailable, support: unavailable, edituserinfo: unavailable },
    },
  };
  const askSecond = async (method: string, parameters: any = []) =>
    second.answer!(method, () => callNode(method, { chain, parameters, node: "second" }), parameters);
  const rpc: NodeClient["rpc"] = async (method, parameters: any = [], { proxy } = {}) => {
    if (proxy === "second") return askSecond(method, parameters);
    const name = method === "getrawtransaction" && !parameters[1] ? "proof" : method;
    calls.push(name);
    const answer = () => callNode(method, { chain, parameters, node: "node" });
    return disturb[name]?.length ? disturb[name].shift()!(answer) : answer();
  };
  const api: NodeClient = {
    rpc,
    fetchauth: unavailable,
    get: {
      proxies: () => (second.answer ? ["first", "second"] : ["first"]).map((id) => ({ id }) as Proxy16),
      proxywithwalletls: unavailable,
    },
  };
  const entry = { getItem: (key: string) => storage.get(key) ?? null, setItem: storage.set.bind(storage) };
  const queue = new Actions(app, api, entry as unknown as Storage);
  queue.init();
  queues.push(queue);
  return queue;
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
  [chain, storage, disturb, calls, second, queues] = [new Chain(), new Map(), {}, [], {}, []];
});
afterEach(() => {
  queues.forEach((queue) => queue.destroy());
  vi.useRealTimers();
  vi.restoreAllMocks();
});

export const minutes = (count: number) => vi.advanceTimersByTimeAsync(count * 60_000);

export function fund(...coins: number[]): void {
  chain.pay(
    address,
    coins.map((amount) => Math.round(amount * 1e8)),
  );
  chain.mine();
}

export const rejectWith = (code: number) => () => {
  throw new NodeError(code, "refused");
};
export const disconnected = () => {
  throw new TypeError("Failed to fetch");
};
export const loseAnswer = (call: () => unknown) => {
  call();
  return disconnected();
};
