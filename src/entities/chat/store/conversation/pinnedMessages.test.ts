import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, afterEach, expect, it, vi } from "vitest";
import { server } from "#entities/chat/matrix/testServer";
import { endAll } from "../testAccounts";
import { open, pair } from "../testConversations";

const { ensureRoomCrypto } = await import("../ensureRoomCrypto");
vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

it("does not show replaced pins again while it retries to decrypt one of them", async () => {
  const { anna, ben, roomId } = await pair();
  await open(anna, roomId);
  const crypto = (await anna.run(() => ensureRoomCrypto(anna.state, roomId)))!;
  vi.spyOn(crypto, "decryptEvent").mockRejectedValue(new Error("no keys"));
  const undecryptable = await ben.say(roomId, "before Anna came");
  const [old, fresh] = [await ben.client.sendText(roomId, "Friday"), await ben.client.sendText(roomId, "May")];
  const pin = (pinned: string[]) => ben.client.sendStateEvent(roomId, "m.room.pinned_events", { pinned });
  const pins = () => anna.state.conversation.pinnedMessages.value.map(({ content }) => content);
  await pin([undecryptable, old]);
  await expect.poll(pins).toEqual(["Friday"]);
  await sleep(1000);
  await pin([fresh]);
  await expect.poll(pins).toEqual(["May"]);
  await sleep(6000); // long enough for a retry
  expect(pins()).toEqual(["May"]);
});
