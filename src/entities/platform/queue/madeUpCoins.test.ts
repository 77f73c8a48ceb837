/** What was signed with coins that one node has made up, while the other was dead, is signed anew with real ones. */
import { beforeEach, expect, test } from "vitest";
import { Chain } from "../../../../devnet/platform/chain.ts";
import { callNode } from "../../../../devnet/platform/nodeMethods.ts";
import { Comment, UserInfo, type ChainRecord } from "../records/index.ts";
import { address, chain, disconnected, disturb, fund, minutes, openPage, second } from "./testPages.ts";

const METHODS = ["txunspent", "proof", "getrawtransaction", "getuserstate", "sendrawtransactionwithmessage"];
const arrived = () => [...chain.transactions.values()].flatMap(({ record }) => (record ? [record.data] : []));

function profile(name: string): UserInfo {
  const record = new UserInfo();
  record.name.set(name);
  record.keys.set(Array(12).fill("key"));
  return record;
}
function comment(text: string): Comment {
  const record = new Comment("a".repeat(64));
  record.message.set(text);
  return record;
}

/** It has a chain of its own, and takes everything that spends its coins. */
let invented: Chain;

beforeEach(() => {
  invented = new Chain();
  for (const world of [chain, invented]) world.publish(address, { kind: "userInfo", data: profile("Alice").export() });
  invented.pay(address, [2e8, 2e8]);
  invented.mine();
  second.answer = (method, _call, parameters) => callNode(method, { chain: invented, parameters, node: "liar" });
  for (const method of METHODS) disturb[method] = Array(999).fill(disconnected);
});

async function blocks(count: number): Promise<void> {
  for (let i = 0; i < count; i++) {
    await minutes(1);
    chain.mine();
    invented.mine();
  }
}
const wakeHonestNode = () => METHODS.forEach((method) => (disturb[method] = []));

test.each<[string, () => ChainRecord]>([
  ["a profile", () => profile("Anna")],
  ["a comment", () => comment("hello")],
])("%s arrives once, as soon as the honest node can be asked", async (_kind, make) => {
  fund(3);
  const { transaction } = await openPage().addActionAndSendIfCan(make(), null, address);
  expect(invented.transactions.has(transaction!)).toBe(true);
  await blocks(5);
  wakeHonestNode();
  await blocks(30);
  expect(arrived().slice(1)).toEqual([make().export()]);
});

test("a profile that a newer one has replaced is not signed anew", async () => {
  fund(3);
  const page = openPage();
  for (const name of ["Anna", "Berta"]) await page.addActionAndSendIfCan(profile(name), null, address);
  wakeHonestNode();
  await blocks(5);
  await page.addActionAndSendIfCan(profile("Carla"), null, address);
  await blocks(30);
  expect(arrived().map(({ n }) => n)).toEqual(["Alice", "Berta", "Carla"]);
});

test("without other coins it waits for some, and says so", async () => {
  const page = openPage();
  const action = await page.addActionAndSendIfCan(profile("Anna"), null, address);
  wakeHonestNode();
  await minutes(3);
  expect(action.settings.hasOtherCoins).toBe(false);
  fund(1);
  await minutes(3);
  expect(action.settings.hasOtherCoins).toBe(true);
  expect(arrived().at(-1)).toMatchObject({ n: "Anna" });
});

test("coins that the other node has only heard of late are no made-up ones", async () => {
  wakeHonestNode();
  fund(1);
  second.answer = disconnected;
  const page = openPage();
  const action = await page.addActionAndSendIfCan(profile("Anna"), null, address);
  const late = new Chain();
  second.answer = (method, _call, parameters) => callNode(method, { chain: late, parameters, node: "late" });
  await minutes(2);
  expect(action.account.getStatus()).toBe("not_in_progress");
  second.answer = (_method, call) => call();
  await blocks(3);
  expect(action.account.getStatus()).toBe("registered");
  expect(arrived()).toHaveLength(2);
});

test("coins that both nodes knew come before one that a node alone lists, also after a reload", async () => {
  wakeHonestNode();
  fund(3);
  second.answer = (_method, call) => call();
  const page = openPage();
  const account = page.addAccount(address);
  await account.loadUnspents();
  const [known] = structuredClone(account.unspents.value);
  page.destroy();

  second.answer = disconnected;
  const [{ txid }] = invented.unspent([address]);
  disturb.txunspent = Array(999).fill(() => [{ ...known, txid, vout: 0, amount: 2 }]);
  disturb.proof = Array(999).fill((call: () => unknown) => {
    try {
      return call();
    } catch {
      return invented.transactions.get(txid)!.hex;
    }
  });
  const next = openPage();
  for (const [text, spent] of [
    ["one", known.txid],
    ["two", txid], // the first comment has spent the others
  ]) {
    await next.addAccount(address).loadUnspents();
    const { inputs } = await next.addActionAndSendIfCan(comment(text), null, address);
    expect(inputs!.map((input) => input.txid)).toEqual([spent]);
  }
});
