import { afterEach, beforeEach, expect, test } from "vitest";
import { WebSocket } from "ws";
import {
  crypto,
  ECPair,
  payments,
  script,
  Transaction,
  TransactionBuilder,
  type KeyPair,
} from "#entities/platform/chain/index";
import { accountFromKey, signRequest as sign, type DevnetAccount } from "../accounts.ts";
import { startPlatform, type Platform } from "./index.ts";

let platform: Platform;
const alice = accountFromKey("a1".repeat(32));
const boris = accountFromKey("b2".repeat(32));

beforeEach(async () => {
  platform = await startPlatform();
  platform.controls.autoMine(false);
});
afterEach(() => platform.close());

async function post(path: string, body: object, proxy = 0) {
  const { host, port } = platform.proxies[proxy];
  const headers = { "content-type": "application/json" };
  const answer = await fetch(`http://${host}:${port}/${path}`, { method: "POST", headers, body: JSON.stringify(body) });
  return { status: answer.status, ...((await answer.json()) as { data?: any; node?: string; error?: any }) };
}

const call = (method: string, parameters: unknown[], options = {}) =>
  post(`rpc/${method}`, { method, parameters, options });

interface Draft {
  from: DevnetAccount;
  /** The sender by default. */
  signer?: DevnetAccount;
  kind?: string;
  hashed?: string;
  rating?: string;
  fee?: number;
}

/** Builds a transaction that spends the sender's first output, and pays the change back to the sender. */
async function transaction({ from, signer = from, kind, hashed = "", rating, fee = 1 }: Draft): Promise<string> {
  const [coin] = (await call("txunspent", [[from.address], 1, 9999999])).data;
  const builder = new TransactionBuilder();
  builder.addInput(coin.txid, coin.vout, null, Buffer.from(coin.scriptPubKey, "hex"));
  if (kind) {
    const data = [Buffer.from(kind), crypto.hash256(hashed), ...(rating ? [Buffer.from(rating)] : [])];
    builder.addOutput(payments.embed({ data }).output!, 0);
  }
  builder.addOutput(from.address, coin.amountSat - fee);
  if (signer === from) {
    const keyPair = ECPair.fromPrivateKey(Buffer.from(from.privateKey, "hex"));
    builder.sign({ prevOutScriptType: "p2pkh", vin: 0, keyPair });
    return builder.build().toHex();
  }
  const unsigned = builder.buildIncomplete();
  const key = ECPair.fromPrivateKey(Buffer.from(signer.privateKey, "hex"));
  unsigned.ins[0].script = payments.p2pkh({ pubkey: key.publicKey, signature: wrongSignature(key) }).input!;
  return unsigned.toHex();
}

/** A well-formed signature of other data. */
const wrongSignature = (key: KeyPair) =>
  script.signature.encode(key.sign(new Uint8Array(32).fill(7)), Transaction.SIGHASH_ALL);

const profileOf = (name: string, { chatKeys }: DevnetAccount) => {
  const data = { n: name, l: "en", a: "", s: "", i: "", b: "[]", r: "", k: chatKeys.join(",") };
  return { data, hashed: `${name}en[]${data.k}` };
};

test("a new account gets coins after a captcha, and publishes a profile that both proxies return", async () => {
  platform.controls.fixCaptcha("KAVRO");
  const signature = sign(alice);
  const ask = (path: string, body: object) => post(path, { ...body, signature });
  const first = (await ask("captcha", { captcha: null })).data;
  expect(first.img).toContain("<svg");
  const wrong = await ask("makecaptcha", { captcha: first.id, text: "nonsense", angles: null });
  expect(wrong.data.done).toBe(false);
  expect((await ask("free/balance", { address: alice.address, captcha: first.id, key: "registration" })).error).toBe(
    "captcha",
  );

  const { id } = (await ask("captcha", { captcha: first.id })).data;
  expect(id).not.toBe(first.id);
  expect((await ask("makecaptcha", { captcha: id, text: "kavro", angles: null })).data.done).toBe(true);
  expect((await ask("free/balance", { address: alice.address, captcha: id, key: "registration" })).status).toBe(200);
  expect((await call("txunspent", [[alice.address], 1, 9999999])).data).toEqual([]);
  platform.controls.mine();

  const { data, hashed } = profileOf("Alice", alice);
  const hex = await transaction({ from: alice, kind: "userInfo", hashed });
  const sent = await call("sendrawtransactionwithmessage", [hex, data, "userInfo"]);
  expect(sent).toMatchObject({ status: 200, node: "node-a" });
  expect((await call("getuserstate", [alice.address])).data).toEqual([]);
  platform.controls.mine();

  const other = await post(
    "rpc/getuserprofile",
    { method: "getuserprofile", parameters: [[alice.address, boris.address]] },
    1,
  );
  expect(other).toMatchObject({ node: "node-b", data: [{ address: alice.address, id: 1001, n: "Alice", k: data.k }] });
  const change = (await call("txunspent", [[alice.address], 1, 9999999])).data.find(
    (coin: any) => coin.txid === sent.data,
  );
  expect(change).toMatchObject({ halvtx: true, confirmations: 1, amountSat: 0.2e8 - 1 });
});

test("rejects invalid transactions and records with the codes of a real node", async () => {
  for (const [{ privateKey }, name] of [
    [alice, "Alice"],
    [boris, "Boris"],
  ] as const)
    platform.controls.createAccount({ secret: privateKey, name });
  const send = async (draft: Draft, data: object, kind = draft.kind) =>
    (await call("sendrawtransactionwithmessage", [await transaction(draft), data, kind])).error?.code;

  const mine = profileOf("Alice", alice);
  const taken = profileOf("boris", alice);
  const spent = await transaction({ from: alice });
  const post = platform.controls.publish(alice.address, "share", { c: "Hello", m: "", u: "", t: [], i: [] });
  platform.controls.mine();
  const rating = { from: boris, kind: "upvoteShare", hashed: `${post}5`, rating: `${alice.address} 5` };
  const stars = { share: post, value: 5 };

  expect(
    await send({ from: alice, signer: boris, kind: "userInfo", hashed: mine.hashed }, mine.data),
    "foreign key",
  ).toBe(-26);
  expect(await send({ from: alice, kind: "userInfo", hashed: `${mine.hashed}!` }, mine.data), "other text").toBe(-26);
  expect(await send({ from: alice, kind: "userInfo", hashed: mine.hashed }, mine.data, "comment"), "other kind").toBe(
    -26,
  );
  expect(await send({ from: alice, kind: "userInfo", hashed: mine.hashed, fee: 0 }, mine.data), "no fee").toBe(-26);
  expect(await send({ from: alice, kind: "userInfo", hashed: taken.hashed }, taken.data), "taken name").toBe(18);
  expect(await send({ ...rating, from: alice }, stars), "own post").toBe(5);
  expect(await send({ ...rating, rating: `${boris.address} 5` }, stars), "another author").toBe(-26);
  expect(await send(rating, stars), "first rating").toBeUndefined();
  expect(await send(rating, stars), "second rating").toBe(4);

  const first = await call("sendrawtransaction", [spent]);
  expect(first.status).toBe(200);
  expect((await call("sendrawtransaction", [spent])).data, "sent again").toBe(first.data);
  platform.controls.mine();
  expect((await call("sendrawtransaction", [spent])).error.code, "already mined").toBe(-27);
  const broken = spent.replace(/.{8}$/, "01000000"); // another lock time: the signature no longer fits
  expect((await call("sendrawtransaction", [broken])).error.code, "spent output").toBe(-25);
});

test("verifies the signatures of requests", async () => {
  const good = sign(alice);
  const cases: [string, object | undefined, number][] = [
    ["right", good, 200],
    ["for the proxy's session", sign(alice, (await post("ping", {})).data.session), 200],
    ["missing", undefined, 500],
    ["another scope", sign(alice, "elsewhere"), 500],
    ["another address", { ...good, address: boris.address }, 500],
    ["another time", { ...good, nonce: good.nonce.replace("date=20", "date=19") }, 500],
  ];
  for (const [name, signature, status] of cases)
    expect((await post("captcha", { captcha: null, signature })).status, name).toBe(status);
});

test("injects failures, lists unknown calls, and passes a call to the requested node", async () => {
  const { controls } = platform;
  controls.fail("getnodeinfo", { error: 429 });
  controls.fail("info", { status: 261 });
  expect((await call("getnodeinfo", [])).error.code).toBe(429);
  expect((await call("getnodeinfo", [])).status).toBe(200);
  expect((await post("info", {})).status).toBe(261);

  controls.stopNode(0);
  expect((await call("getnodeinfo", [])).error.code).toBe(408);
  expect((await post("nodes/canchange", { node: "node-a" })).data.node.key).toBe("node-b");
  expect((await call("getnodeinfo", [], { node: "node-b" })).node).toBe("node-b");
  controls.startNode(0);

  expect((await post("rpc/getnodeinfo", { method: "getnodeinfo" })).error.code).toBe(-32602);
  expect((await post("rpc/getsomething", { method: "getsomething", parameters: [] })).error.code).toBe(-32601);
  expect(controls.unknownCalls).toEqual(["rpc/getsomething"]);
});

test("returns given data, and removes a transaction from the mempool", async () => {
  const { controls } = platform;
  controls.createAccount({ secret: alice.privateKey, name: "Alice" });
  controls.answer("estimatesmartfee", { errors: ["no data"] });
  expect((await call("estimatesmartfee", [6])).data).toEqual({ errors: ["no data"] });
  expect((await call("estimatesmartfee", [6])).data.feerate).toBeGreaterThan(0);

  const coins = async () => (await call("txunspent", [[alice.address], 0, 9999999])).data;
  const before = await coins();
  const first = (await call("sendrawtransaction", [await transaction({ from: alice })])).data;
  expect(await coins()).not.toEqual(before);
  controls.drop(first);
  expect(await coins()).toEqual(before);
  expect((await call("getrawtransaction", [first, 1])).error.code).toBe(-5);
  expect(() => controls.drop(first)).toThrow("waits for no block");
});

test("creates many posts and channels, and lists them as of an earlier height", async () => {
  const { controls } = platform;
  controls.createAccount({ secret: alice.privateKey, name: "Alice" });
  controls.followMany("Alice", 25);
  const pages = [0, 1].map((page) => call("getsubscribeschannels", [alice.address, 0, page, 20]));
  const [first, second] = (await Promise.all(pages)).map(({ data }) => data);
  expect([first.channels.length, second.channels.length]).toEqual([20, 5]);
  const { address } = first.channels[0];
  controls.writeMany(address, 12);
  const feed = async (height: number) =>
    (await call("getprofilefeed", [height, "", 20, "", [], [], [], [], [], "", address])).data.length;
  expect([await feed(0), await feed(first.height)]).toEqual([13, 1]);
});

test("the socket reports blocks, payments and profiles, and missed notifications can be requested", async () => {
  const { host, wss } = platform.proxies[0];
  const socket = new WebSocket(`ws://${host}:${wss}`);
  const messages: any[] = [];
  socket.addEventListener("message", ({ data }) => messages.push(JSON.parse(String(data))));
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  socket.send(JSON.stringify({ signature: sign(alice), address: alice.address, device: "d", block: 0, node: null }));
  await expect.poll(() => messages).toEqual([{ msg: "registered", addr: alice.address }]);

  const before = (await call("getnodeinfo", [])).data.height;
  const txid = platform.controls.giveCoins(alice.address, 2);
  platform.controls.createAccount({ secret: boris.privateKey, name: "Boris" });
  await expect
    .poll(() => messages.slice(1))
    .toMatchObject([
      { msg: "new block", height: before + 1 },
      { msg: "transaction", txid, addr: alice.address, amount: 2e8, node: "node-a" },
      { msg: "event", mesType: "userInfo", addrFrom: boris.address },
    ]);

  const missed = (await call("getmissedinfo", [alice.address, before, 30])).data;
  expect(missed).toMatchObject([{ height: before + 1 }, { txid, nblock: before + 1 }, { addrFrom: boris.address }]);
  expect((await call("getmissedinfo", [alice.address, before + 1, 30])).data).toHaveLength(1);

  const closed = new Promise((resolve) => socket.addEventListener("close", resolve));
  platform.controls.dropSockets();
  await closed;
});

test("restores all data and ports after a restart", async () => {
  const { controls } = platform;
  controls.createAccount({ secret: boris.privateKey, name: "Boris" });
  controls.createAccount({ secret: alice.privateKey, name: "Alice" });
  controls.giveCoins(alice.address, 3); // still waits for its block
  const read = async () => [
    (await call("getuserprofile", [[alice.address, boris.address]])).data,
    (await call("txunspent", [[alice.address], 0, 9999999])).data,
  ];
  const before = await read();
  const { proxies, ports } = platform;
  const state = JSON.parse(JSON.stringify(platform.snapshot()));
  await platform.close();
  platform = await startPlatform({ ports, state });
  expect(platform.proxies).toEqual(proxies);
  expect(await read()).toEqual(before);
  platform.controls.mine();
  expect((await call("getaddressinfo", [alice.address])).data.balance).toBe(4);
});

test("the image host serves uploaded pictures, and rejects other files", async () => {
  const up = async (file: string) => {
    const body = new URLSearchParams({ file, api_key: "0".repeat(32) });
    return (await fetch(`${platform.imageHost}/up`, { method: "POST", body })).json() as Promise<any>;
  };
  const gif = "R0lGODlhAQABAAAAACwAAAAAAQABAAA=";
  const { data } = await up(gif);
  const shown = await fetch(`${platform.imageHost}/i/${data.ident}`);
  expect(shown.headers.get("content-type")).toBe("image/gif");
  expect(Buffer.from(await shown.arrayBuffer()).toString("base64")).toBe(gif);
  expect(await up(Buffer.from("<script>").toString("base64"))).toEqual({ success: false, error: "Not an image" });
});
