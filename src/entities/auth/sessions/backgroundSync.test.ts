import { expect, test, vi } from "vitest";
import { BackgroundSync } from "./backgroundSync";

vi.mock("#shared/lib/storage/vault", () => ({ vault: { get: () => "token" } }));

const unread = (count: number) => ({ unread_notifications: { notification_count: count } });

test("unread messages of all chats count until they are read or the chat is left", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("document", { hidden: false });
  const responses = [
    { join: { "!garden": unread(3), "!work": unread(2) } },
    { join: { "!work": unread(0) } },
    { leave: { "!garden": {} } },
  ];
  vi.stubGlobal("fetch", async () => Response.json({ rooms: responses.shift() }));
  const sync = new BackgroundSync(() => "https://home.example");
  sync.follow(["PBoris"]);
  const counts: number[] = [];
  while (responses.length) {
    await vi.advanceTimersByTimeAsync(30_000);
    counts.push(sync.getUnreadCount("PBoris"));
  }
  expect(counts).toEqual([5, 3, 0]);
});
