/** Every kind of record, through the queue and a reload to the chain, which checks it as a node does. */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Chain } from "../../../devnet/platform/chain.ts";
import { callNode } from "../../../devnet/platform/nodeMethods.ts";
import { bitcoin } from "../../chain/index.ts";
import * as lib from "../../lib/index.ts";
import { Actions, type NodeClient, type QueueApp } from "../actions/index.ts";
import { kits } from "./index.ts";
import { address as author, sampleOf } from "./samples.ts";

Object.assign(globalThis, lib, { bitcoin, kits });

const keyPair = bitcoin.ECPair.fromPrivateKey(new Uint8Array(32).fill(7));
const address = bitcoin.payments.p2pkh({ pubkey: keyPair.publicKey }).address!;
const kinds = Object.keys(kits.c).filter((type) => type !== "deleteAccount"); // the old name of "accDel"
const unavailable = () => Promise.reject(new Error("not here"));
const checkTranscoding = vi.fn();

let chain: Chain;
let storage: Map<string, string>;
let queue: Actions;

function openPage(): Actions {
  const app: QueueApp & { peertubeHandler: object } = {
    user: { address: { value: address }, keys: () => keyPair },
    platform: {
      sdk: { syncStorage: { on: () => {} }, addresses: { storage: { addresses: [] } } },
      ui: { captcha: unavailable, support: unavailable, edituserinfo: unavailable },
    },
    peertubeHandler: { checkTranscoding },
  };
  const rpc = async (method: string, parameters: unknown[] = []) =>
    callNode(method, { chain, parameters, node: "node" });
  const api = { rpc, rpcwide: async () => ({}), fetchauth: unavailable, get: { proxywithwalletls: unavailable } };
  const entry = { getItem: (key: string) => storage.get(key) ?? null, setItem: storage.set.bind(storage) };
  queue = new Actions(app, api as NodeClient, entry as unknown as Storage);
  queue.init();
  return queue;
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  [chain, storage] = [new Chain(), new Map()];
  vi.spyOn(chain.social, "authorOf").mockReturnValue(author);
  chain.publish(address, { kind: "userInfo", data: sampleOf("userInfo").export() });
  chain.pay(address, [60e8, ...Array(40).fill(3e8)]);
  chain.mine();
});
afterEach(() => {
  queue.destroy();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const minutes = (count: number) => vi.advanceTimersByTimeAsync(count * 60_000);

test("what was queued before a reload reaches the chain, and can be read from there", async () => {
  const before = openPage();
  const queued = kinds.map((type) => before.addAction(address, sampleOf(type)).id);
  before.destroy();

  const after = openPage();
  await minutes(2);
  chain.mine();
  await minutes(2);
  const actions = queued.map((id) => after.getActionById(id));
  expect(actions.map((action) => [action?.object.type, action?.status])).toEqual(
    kinds.map((type) => [type, "completed"]),
  );

  const edited = ["userInfo", "comment", "share", "collection", "accSet", "contentDelete"];
  for (const type of edited) {
    const { record } = chain.transactions.get(actions[kinds.indexOf(type)]!.transaction!)!;
    const read = new kits.c[type]();
    read.import(record!.data);
    expect(read.export()).toEqual(sampleOf(type).export());
  }
});

test.each([
  ["fails", () => Promise.reject(new Error("no such video"))],
  ["gets no answer", () => new Promise(() => {})],
])("a video whose check %s waits alone", async (_how, check) => {
  checkTranscoding.mockImplementation(check);
  openPage();
  const video = queue.addAction(address, sampleOf("share", { url: "peertube://video.example/abc" }), 1);
  const rating = queue.addAction(address, sampleOf("upvoteShare"), 2);
  await minutes(2);
  expect([video.status, rating.status]).toEqual(["relay", "sent"]);

  checkTranscoding.mockResolvedValue(true);
  await minutes(3);
  expect(chain.transactions.get(video.transaction!)?.record?.kind).toBe("video");
});
