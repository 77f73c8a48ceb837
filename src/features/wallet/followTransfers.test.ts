/** The amount in a message counts only if the chain confirms it. */
import "fake-indexeddb/auto";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { incoming, ME, openTestDatabase, PEER, ROOM } from "#entities/chat/db/testSetup";
import type { TransferInfo } from "#entities/chat/types";
import type { PaidTransaction } from "#entities/platform/wallet/index";
import { followTransfers, checkTransferClaim } from "./followTransfers";

vi.mock("#shared/lib/page/connectivity", () => ({ onNetworkChange: () => () => {} }));

const HOUR = 3_600_000;
const COIN = 1e8;
const TX = "ab".repeat(32);

let database: ReturnType<typeof openTestDatabase>;
let stop = () => {};
/** Transactions that the nodes know. */
let chain: Record<string, PaidTransaction | "unclear">;
const find = vi.fn(async (txId: string) => chain[txId] ?? null);

const payment = (coins: number, to = ME, from = PEER, ageMs = HOUR): PaidTransaction => ({
  isMined: true,
  hasQuorum: true,
  signedAt: Date.now() - ageMs,
  payers: [from],
  paidTo: (address) => (address === to ? coins * COIN : 0),
});

beforeEach(() => {
  [database, chain] = [openTestDatabase(), {}];
  find.mockClear();
});
afterEach(() => {
  stop();
  vi.useRealTimers();
  database.db.close();
});

function follow(): void {
  const kit = { db: database.db, messages: database.messages, eventWriter: database.writer };
  stop = followTransfers(kit, find, ({ senderId }) => ({
    isOwn: senderId === ME,
    payee: senderId === ME ? undefined : ME,
  }));
}

async function claim(details: Partial<TransferInfo> = {}, ageMs = HOUR, senderId = PEER): Promise<string> {
  const transferInfo = { txId: TX, amount: 5, from: PEER, to: ME, ...details };
  const message = incoming({
    senderId,
    type: "transfer",
    content: "Sent 5 NUVOT",
    transferInfo,
    timestamp: Date.now() - ageMs,
  });
  await database.writer.writeMessage(message);
  return message.eventId;
}
const shown = async (eventId: string) => (await database.messages.getByEventId(eventId))!.transferInfo!;

test.each<[string, Partial<TransferInfo>, PaidTransaction | undefined, Partial<TransferInfo>]>([
  ["a payment", {}, payment(5), { proof: "mined" }],
  ["a payment that is not mined yet", {}, { ...payment(5), isMined: false }, { proof: "seen" }],
  ["a payment whose receiver pays the fee", {}, payment(4.998), { proof: "mined", amount: 4.998 }],
  [
    "an amount in units, as stored by an earlier version",
    { amount: 5 * COIN },
    payment(5),
    { proof: "mined", amount: 5 },
  ],
  ["an unknown transaction", {}, undefined, { proof: "missing" }],
  ["more than was paid", {}, payment(1), { proof: "missing" }],
  ["a payment to another person", { to: "PCara" }, payment(5, "PCara"), { proof: "missing" }],
  ["another person's payment", {}, payment(5, ME, "PCara"), { proof: "missing" }],
  ["the sender's own change", { to: PEER }, payment(5, PEER), { proof: "missing" }],
  ["a payment without a known payer", {}, { ...payment(5), payers: [""] }, { proof: "missing" }],
  [
    "a payment of last night, after hours without a connection",
    {},
    payment(5, ME, PEER, 12 * HOUR),
    { proof: "mined" },
  ],
  ["a negative amount", { amount: -5 }, payment(5), { proof: "missing" }],
])("a message about %s", async (_case, claimed, found, expected) => {
  if (found) chain[TX] = found;
  const id = await claim(claimed);
  follow();
  await expect.poll(() => shown(id)).toMatchObject(expected);
  const { lastMessagePreview } = (await database.rooms.getRoom(ROOM))!;
  const { proof, amount = 5 } = expected;
  expect(lastMessagePreview).toBe(proof === "missing" ? "[missing transfer]" : `${amount} NUVOT`);
});

test("a transfer shows as being checked while it is new or there is no connection", async () => {
  const id = await claim({}, 0);
  find.mockRejectedValueOnce(new TypeError("Failed to fetch"));
  follow();
  await expect.poll(() => find.mock.calls.length).toBe(1);
  expect((await shown(id)).proof).toBeUndefined();
  expect((await database.rooms.getRoom(ROOM))!.lastMessagePreview).toBe("[transfer]");
});

test("the user's own unknown payment is not reported as missing for a month, since another device may broadcast it", async () => {
  const ids = [await claim({}, HOUR, ME), await claim({ txId: "cd".repeat(32) }, 31 * 24 * HOUR, ME)];
  follow();
  await expect.poll(async () => (await shown(ids[1])).proof).toBe("missing");
  expect((await shown(ids[0])).proof).toBeUndefined();
});

test.each([true, false])(
  "a payment that only one node reports is marked as such, unless it is the user's own (%s)",
  (isOwn) => {
    const claimed = { transferInfo: { txId: TX, amount: 5, from: PEER, to: ME }, timestamp: 0 };
    const { proof } = checkTransferClaim(claimed, { ...payment(5), hasQuorum: false, isMined: false }, { isOwn });
    expect(proof).toBe(isOwn ? "seen" : "told");
  },
);

test("a transaction counts only for the first message about it, also across chats", async () => {
  chain[TX] = payment(5);
  const second = await claim({}, HOUR);
  follow();
  await expect.poll(async () => (await shown(second)).proof).toBe("mined");
  const first = await claim({}, 2 * HOUR); // loaded later, with the history
  const third = await claim({}, 0);
  await expect
    .poll(async () => Promise.all([first, second, third].map(async (id) => (await shown(id)).proof)))
    .toEqual(["mined", "missing", "missing"]);
});

test.each([
  ["deleted", undefined],
  ["deleted without a trace", PEER],
])("a payment whose message was %s can't be claimed by another one", async (_case, withoutTraceBy) => {
  chain[TX] = payment(5);
  const first = await claim({ message: "The first half" }, HOUR);
  follow();
  await expect.poll(async () => (await shown(first)).proof).toBe("mined");
  await database.writer.writeRedaction({ redactedEventId: first, roomId: ROOM, withoutTraceBy });
  const second = await claim({ message: "The second half" }, 0);
  await expect.poll(async () => (await shown(second)).proof).toBe("missing");
  expect(JSON.stringify(await database.db.messages.toArray())).not.toContain("The first half");
});

test("if a message was sent twice, the remaining copy counts", async () => {
  chain[TX] = payment(5);
  const [first, second] = [await claim({}, HOUR), await claim({}, 0)];
  follow();
  await expect.poll(async () => (await shown(second)).proof).toBe("missing");
  await database.writer.writeRedaction({ redactedEventId: first, roomId: ROOM, withoutTraceBy: PEER });
  await expect.poll(async () => (await shown(second)).proof).toBe("mined");
});

test("a new message can't claim an old payment, unless it is the user's own", () => {
  const claimed = { transferInfo: { txId: TX, amount: 5, from: PEER, to: ME }, timestamp: Date.now() };
  const proofs = [false, true].map(
    (isOwn) => checkTransferClaim(claimed, payment(5, ME, PEER, 8 * 24 * HOUR), { isOwn }).proof,
  );
  expect(proofs).toEqual([undefined, "mined"]);
});

test("a payment shows as being checked while nodes disagree", async () => {
  vi.useFakeTimers({ toFake: ["Date", "performance", "setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  chain[TX] = { ...payment(5), isMined: false };
  const id = await claim();
  follow();
  await expect.poll(async () => (await shown(id)).proof).toBe("seen");
  chain[TX] = "unclear";
  vi.advanceTimersByTime(10_000);
  await expect.poll(async () => (await shown(id)).proof).toBeUndefined();
});

test("a mined payment whose proof can't be stored is checked again", async () => {
  vi.useFakeTimers({ toFake: ["Date", "performance", "setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  chain[TX] = payment(5);
  const id = await claim();
  const writing = vi.spyOn(database.writer, "writeTransferProof").mockRejectedValueOnce(new Error("disk error"));
  follow();
  await expect.poll(() => writing.mock.settledResults.length).toBe(1);
  vi.advanceTimersByTime(10_000);
  await expect.poll(async () => (await shown(id)).proof).toBe("mined");
});

test("a payment is checked again at the same pace after the device's clock was put back", async () => {
  vi.useFakeTimers({ toFake: ["Date", "performance", "setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  chain[TX] = { ...payment(5), isMined: false };
  const id = await claim();
  follow();
  await expect.poll(async () => (await shown(id)).proof).toBe("seen");
  vi.setSystemTime(Date.now() - HOUR);
  chain[TX] = payment(5);
  vi.advanceTimersByTime(10_000);
  await expect.poll(async () => (await shown(id)).proof).toBe("mined");
});

test("a payment that the network has dropped no longer shows as sent", async () => {
  vi.useFakeTimers({ toFake: ["Date", "performance", "setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  chain[TX] = { ...payment(5), isMined: false };
  const id = await claim();
  follow();
  await expect.poll(async () => (await shown(id)).proof).toBe("seen");
  chain = {};
  vi.advanceTimersByTime(10_000);
  await expect.poll(async () => (await shown(id)).proof).toBe("missing");
});

test("transactions are requested one after the other, each once", async () => {
  let [running, maxRunning] = [0, 0];
  find.mockImplementation(async () => {
    maxRunning = Math.max(maxRunning, ++running);
    await new Promise((resolve) => setTimeout(resolve));
    running--;
    return payment(5);
  });
  const txIds = Array.from({ length: 40 }, (_, i) => i.toString(16).padStart(64, "0"));
  for (const txId of txIds) await claim({ txId });
  follow();
  await expect.poll(() => find.mock.calls.length).toBe(txIds.length);
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([find.mock.calls.length, maxRunning]).toEqual([txIds.length, 1]);
});
