/** Donations, boosts and registrations are paid once, even when replies of the nodes are lost. */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { Comment, ContentBoost, Miniapp, UserInfo, type ChainRecord } from "#entities/platform/records/index";
import {
  address,
  chain,
  disconnected,
  disturb,
  fund,
  hang,
  minutes,
  openPage,
  rejectWith,
  storage,
  withhold,
} from "./testPages";

const COIN = 1e8;
const SEND = "sendrawtransactionwithmessage";
const held = () => chain.unspent([address]).reduce((sum, { value }) => sum + value, 0);

function donation(): Comment {
  const record = new Comment("a".repeat(64));
  record.message.set("thanks");
  record.donate.set({ address: "PR7srzZt4EfcNb3s27grgmiG8aB9vYNV82", amount: 50 });
  return record;
}
function boost(): ContentBoost {
  const record = new ContentBoost("a".repeat(64));
  record.amount.set(50);
  return record;
}
const registration = () =>
  Object.assign(new Miniapp(), { id: "app", address, name: "App", scope: "s", description: "An app", tags: ["one"] });

beforeEach(() => {
  const profile = new UserInfo();
  profile.name.set("Alice");
  profile.keys.set(Array(12).fill("key"));
  chain.publish(address, { kind: "userInfo", data: profile.export() });
  fund(...Array(6).fill(60));
});

test("an action that is cancelled while it is being prepared is not sent", async () => {
  const queue = openPage();
  await queue.addAccount(address).loadUnspents();
  disturb.proof = [(call) => new Promise((resolve) => setTimeout(() => resolve(call()), 5000))];
  const sending = queue.addActionAndSendIfCan(boost(), null, address).catch((code: unknown) => code);
  await minutes(0.05);
  const [{ id }] = queue.addAccount(address).actions.value;
  await queue.cancelAction(address, id);
  await minutes(5);
  expect([await sending, held()]).toEqual(["actions_rejectedByUser", 360 * COIN]);
});

test.each([
  ["", 6],
  [" and waits for coins", 0],
])("a donation that can't be stored%s fails at once, and is not sent after a reload", async (_state, coins) => {
  if (!coins) disturb.txunspent = Array(999).fill(() => []);
  let isFull = false;
  const keep = storage.set.bind(storage);
  vi.spyOn(storage, "set").mockImplementation((key, text) =>
    isFull && text.length > storage.get(key)!.length ? expect.fail("full") : keep(key, text),
  );
  const queue = openPage();
  isFull = !coins;
  const action = queue.addAction(address, donation());
  isFull = true;
  await minutes(1);
  expect(action.rejected).toBe("actions_notStored");
  queue.destroy();
  isFull = false;
  openPage();
  await minutes(5);
  expect(held()).toBe(360 * COIN);
});

test("a donation is sent though another tab overwrites the stored queue", async () => {
  const keep = storage.set.bind(storage);
  const lost = new Set<string>();
  vi.spyOn(storage, "set").mockImplementation((key, text) => {
    if (lost.has(text)) return keep(key, text);
    lost.add(text);
    return storage;
  });
  await openPage().addActionAndSendIfCan(donation(), null, address);
  expect(held()).toBeLessThan(360 * COIN);
});

const kinds: [string, () => ChainRecord][] = [
  ["a donation", donation],
  ["a boost", boost],
  ["a registration", registration],
];

describe.each(kinds)("%s is paid once", (_kind, make) => {
  let kept: (() => unknown)[];
  beforeEach(() => void (kept = []));
  const spent = () => Math.round((360 * COIN - held()) / COIN);

  test.each<[string, () => unknown]>([
    ["which got lost", disconnected],
    ["which a node withholds and refuses", rejectWith(-26)],
    ["which a node withholds, returning another id", () => "f".repeat(64)],
  ])("when the first transaction, %s, arrives late", async (_way, reply) => {
    disturb[SEND] = [withhold(kept, reply)];
    const queue = openPage();
    queue.addAccount(address);
    const submit = () => queue.addActionAndSendIfCan(make(), null, address).catch(() => {});
    void submit();
    await minutes(10);
    if (!spent()) void submit(); // the user sees a failure and tries again
    await minutes(5);
    try {
      kept[0]();
    } catch {} // a node refuses it by now
    chain.mine();
    await minutes(40);
    expect(spent()).toBe(50);
  });

  test("when the page closes before the node has got it", async () => {
    disturb[SEND] = [withhold(kept, hang)];
    const first = openPage();
    first.addAccount(address);
    void first.addActionAndSendIfCan(make(), null, address);
    await minutes(0.1);
    first.destroy();
    openPage();
    await minutes(10);
    try {
      kept[0]();
    } catch {}
    await minutes(5);
    expect(spent()).toBe(50);
  });
});
