/** Sends every kind of record through the queue, after a reload, to a chain that checks it like a node. */
import { beforeEach, expect, test, vi } from "vitest";
import { VerifiedTransactions } from "#entities/platform/queue/verifiedTransactions";
import { address, chain, fund, minutes, openPage } from "#entities/platform/queue/testPages";
import { kits } from "./index";
import { address as author, sampleOf } from "./testRecords";

const kinds = Object.keys(kits.c).filter((type) => type !== "deleteAccount"); // the old name of "accDel"

beforeEach(() => {
  vi.spyOn(chain.social, "authorOf").mockReturnValue(author);
  vi.spyOn(VerifiedTransactions.prototype, "author").mockResolvedValue(author);
  chain.publish(address, { kind: "userInfo", data: sampleOf("userInfo").export() });
  fund(60, ...Array(40).fill(3));
});

test("records that were queued before a reload are mined, and can be read back", async () => {
  const before = openPage();
  // on the same person, a newer action would replace the older one
  const other = (type: string) =>
    type.startsWith("un") ? { address: "P2" } : type === "subscribePrivate" ? { address: "P3" } : {};
  const queued = kinds.map((type) => before.addAction(address, sampleOf(type, other(type))).id);
  before.destroy();

  const after = openPage();
  await minutes(2);
  chain.mine();
  await minutes(2);
  const actions = queued.map((id) => after.getActionById(id));
  expect(actions.map((action) => [action?.object.type, action?.status])).toEqual(
    // only the page on which the user has pressed "Send" sends a transfer
    kinds.map((type) => [type, type === "transaction" ? "rejected" : "completed"]),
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
  ["gets no response", () => new Promise(() => {})],
])("a video whose check %s waits alone", async (_how, check) => {
  const queue = openPage();
  const checkTranscoding = vi.fn(check);
  Object.assign(queue.app, { peertubeHandler: { checkTranscoding } });
  const video = queue.addAction(address, sampleOf("share", { url: "peertube://video.example/abc" }), 1);
  const rating = queue.addAction(address, sampleOf("upvoteShare"), 2);
  await minutes(2);
  expect([video.status, rating.status]).toEqual(["relay", "sent"]);

  checkTranscoding.mockResolvedValue(true);
  await minutes(3);
  expect(chain.transactions.get(video.transaction!)?.record?.kind).toBe("video");
});
