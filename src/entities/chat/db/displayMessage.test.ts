import { expect, it, vi } from "vitest";
import type { DisplayMessage, LocalMessage } from "#entities/chat/types";
import { isGroupedWithPrevious, localToMessage, localToMessages, oneRecordPerCall } from "./displayMessage";

const row = (changes: Partial<LocalMessage> = {}): LocalMessage => ({
  eventId: "$1",
  clientId: "client",
  roomId: "!r",
  senderId: "PMe",
  content: "text",
  timestamp: 1000,
  type: "text",
  status: "synced",
  version: 1,
  softDeleted: false,
  decryptionStatus: "ok",
  ...changes,
});
const file = { name: "a.png", type: "image/png", size: 1, url: "mxc://a" };

it.each<[string, Partial<LocalMessage>, number | undefined, Partial<DisplayMessage>]>([
  ["read by the recipient", {}, 1000, { status: "read", id: "$1", _key: "client" }],
  ["not read yet", {}, 999, { status: "sent" }],
  ["of another sender", { senderId: "PPeer" }, 1000, { status: "sent" }],
  ["on its way", { eventId: null, status: "syncing" }, 1000, { status: "sending", id: "client" }],
  [
    "with a file that is being sent",
    { fileInfo: file, localBlobUrl: "blob:x" },
    0,
    { fileInfo: { ...file, url: "blob:x" } },
  ],
  ["deleted", { softDeleted: true, reactions: {}, fileInfo: file }, 0, { deleted: true, content: "" }],
  ["with an invalid time", { timestamp: Number.MAX_SAFE_INTEGER }, 0, { timestamp: 0 }],
  ["undecryptable", { decryptionStatus: "failed" }, 0, { decryptionStatus: "failed" }],
])("shows a message that is %s", (_, changes, readUntil, expected) => {
  const message = localToMessage(row(changes), readUntil, "PMe");
  expect(message).toMatchObject(expected);
  if (message.deleted) expect([message.reactions, message.fileInfo]).toEqual([undefined, undefined]);
});

it("shows a damaged row as an error, and the others correctly", () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const damaged = row({ eventId: "$bad" });
  Object.defineProperty(damaged, "softDeleted", { get: () => JSON.parse("{") });
  expect(localToMessages([damaged, row()])).toMatchObject([
    { id: "$bad", content: "[message error]", status: "sent" },
    { content: "text" },
  ]);
});

it("shows one record of a call whose end both sides have recorded", () => {
  const callOf = (eventId: string, callId?: string) =>
    row({ eventId, callInfo: { callId, callType: "voice", missed: false } });
  const rows = [callOf("$1", "a"), callOf("$2", "a"), callOf("$3", "b"), callOf("$4"), callOf("$5"), row()];
  expect(oneRecordPerCall(rows)).toEqual(rows.toSpliced(1, 1));
});

it("groups messages of one sender within a minute", () => {
  const [first, second] = [localToMessage(row()), localToMessage(row({ timestamp: 60_999 }))];
  expect(isGroupedWithPrevious(first, second)).toBe(true);
  expect(isGroupedWithPrevious(first, { ...second, timestamp: 61_000 })).toBe(false);
  expect(isGroupedWithPrevious(first, { ...second, senderId: "PPeer" })).toBe(false);
  expect(isGroupedWithPrevious(undefined, second)).toBe(false);
});
