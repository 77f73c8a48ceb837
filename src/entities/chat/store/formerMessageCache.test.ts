import "fake-indexeddb/auto";
import { Dexie } from "dexie";
import { expect, it, vi } from "vitest";
import { FORMER_MESSAGE_CACHE } from "#entities/chat/messages/index";
import { loadCachedMessages } from "./formerMessageCache";
import { createChatState } from "./state";

it("shows what an earlier version kept, with its calls, and tells the age", async () => {
  const cache = new Dexie(FORMER_MESSAGE_CACHE.name);
  cache.version(FORMER_MESSAGE_CACHE.version).stores({ rooms: "id", messages: "id, roomId" });
  const message = (id: string, content: string, more = {}) => ({
    id,
    roomId: "!a",
    content,
    type: "text",
    status: "sent",
    timestamp: Number(id),
    ...more,
  });
  await cache
    .table("messages")
    .bulkAdd([
      message("1", "hello"),
      message("2", "never sent", { status: "failed" }),
      message("3", "Missed video call", { type: "system" }),
      message("4", "Call with Anna", { type: "system" }),
    ]);
  cache.close();
  const now = Date.now();
  vi.stubGlobal("localStorage", { getItem: () => String(now - 600_000) });

  const state = createChatState({ getUser: () => undefined, enqueueProfiles: () => {} });
  expect(await loadCachedMessages(state, "!a")).toBeGreaterThanOrEqual(600_000);
  expect(state.messages.value.get("!a")).toMatchObject([
    { content: "hello" },
    { callInfo: { callType: "video", missed: true } },
    { callInfo: { callType: "voice", missed: false } },
  ]);
  expect(await loadCachedMessages(state, "!b")).toBe(0);
});
