/** Donations, boosts and registrations are paid once, even when replies of the nodes are lost. */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { ContentBoost, Miniapp, type ChainRecord } from "#entities/platform/records/index";
import {
  address,
  balanceOnChain,
  chain,
  comment,
  disconnected,
  fund,
  hang,
  minutes,
  nextReplies,
  openPage,
  publishUnlessSpent,
  registerAccount,
  rejectWith,
  storage,
  withhold,
} from "./testPages";

const COIN = 1e8;
const SEND = "sendrawtransactionwithmessage";
/** What the account has at the start of each test, in units. */
const INITIAL = 360 * COIN;
/** Each action here costs 50 coins and a small fee. */
const countSpentCoins = () => Math.round((INITIAL - balanceOnChain()) / COIN);

function donation(): ChainRecord {
  const record = comment("thanks");
  record.donate.set({ address: "PR7srzZt4EfcNb3s27grgmiG8aB9vYNV82", amount: 50 });
  return record;
}
function boost(): ChainRecord {
  const record = new ContentBoost("a".repeat(64));
  record.amount.set(50);
  return record;
}
const registration = (): ChainRecord =>
  Object.assign(new Miniapp(), { id: "app", address, name: "App", scope: "s", description: "An app", tags: ["one"] });

beforeEach(() => {
  registerAccount();
  fund(...Array(6).fill(60));
});

test("an action that is cancelled while it is being prepared is not sent", async () => {
  const queue = openPage();
  await queue.addAccount(address).loadUnspents();
  nextReplies.proof = [(call) => new Promise((resolve) => setTimeout(() => resolve(call()), 5000))];
  const sending = queue.addActionAndSendIfCan(boost(), null, address).catch((code: unknown) => code);
  await minutes(0.05);
  const [{ id }] = queue.addAccount(address).actions.value;
  await queue.cancelAction(address, id);
  await minutes(5);
  expect(await sending).toBe("actions_rejectedByUser");
  expect(balanceOnChain()).toBe(INITIAL);
});

test.each([
  ["that can't be stored once it is signed", false],
  ["that can't be stored while it waits for coins", true],
])("a donation %s fails at once, and is not sent after a reload", async (_when, isWaiting) => {
  if (isWaiting) nextReplies.txunspent = Array(999).fill(() => []);
  let isFull = false;
  const store = storage.set.bind(storage);
  vi.spyOn(storage, "set").mockImplementation((key, text) =>
    isFull && text.length > storage.get(key)!.length ? expect.fail("full") : store(key, text),
  );
  const closedPage = openPage();
  isFull = isWaiting;
  const action = closedPage.addAction(address, donation());
  isFull = true;
  await minutes(1);
  expect(action.rejected).toBe("actions_notStored");
  closedPage.destroy();

  isFull = false;
  openPage();
  await minutes(5);
  expect(balanceOnChain()).toBe(INITIAL);
});

test("a donation is sent though another tab overwrites the stored queue", async () => {
  const store = storage.set.bind(storage);
  const overwritten = new Set<string>();
  // each text is stored only at the second attempt
  vi.spyOn(storage, "set").mockImplementation((key, text) => {
    if (overwritten.has(text)) return store(key, text);
    overwritten.add(text);
    return storage;
  });
  await openPage().addActionAndSendIfCan(donation(), null, address);
  expect(balanceOnChain()).toBeLessThan(INITIAL);
});

describe.each<[string, () => ChainRecord]>([
  ["a donation", donation],
  ["a boost", boost],
  ["a registration", registration],
])("%s is paid once", (_kind, newRecord) => {
  test.each<[string, () => unknown]>([
    ["doesn't respond", disconnected],
    ["refuses it", rejectWith(-26)],
    ["returns a wrong id", () => "f".repeat(64)],
  ])("when the node %s, but publishes the transaction later", async (_reply, reply) => {
    const withheld: (() => unknown)[] = [];
    nextReplies[SEND] = [withhold(withheld, reply)];
    const queue = openPage();
    queue.addAccount(address);
    const submit = () => queue.addActionAndSendIfCan(newRecord(), null, address).catch(() => {});
    void submit();
    await minutes(10);
    if (!countSpentCoins()) void submit(); // the user sees a failure and tries again
    await minutes(5);
    publishUnlessSpent(withheld[0]);
    chain.mine();
    await minutes(40);
    expect(countSpentCoins()).toBe(50);
  });

  test("when the page closes before the node has received it", async () => {
    const withheld: (() => unknown)[] = [];
    nextReplies[SEND] = [withhold(withheld, hang)];
    const closedPage = openPage();
    closedPage.addAccount(address);
    void closedPage.addActionAndSendIfCan(newRecord(), null, address);
    await minutes(0.1);
    closedPage.destroy();
    openPage();
    await minutes(10);
    publishUnlessSpent(withheld[0]);
    await minutes(5);
    expect(countSpentCoins()).toBe(50);
  });
});
