import "fake-indexeddb/auto";
import { afterEach, expect, it, vi } from "vitest";
import { effectScope } from "vue";
import { ME, ROOM } from "#entities/chat/db/testSetup";
import { closeChatDb, initChatDb } from "#entities/chat/kit/index";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { createChatState } from "../state";
import { createTimeline } from "./timeline";

const scope = effectScope();
afterEach(async () => {
  scope.stop();
  await closeChatDb();
});

it("shows own messages before they are stored, and removes them if that fails", async () => {
  const state = createChatState(
    { getUser: () => undefined, hasNoProfile: () => false, enqueueProfiles: () => {} },
    getMatrixClientService(),
  );
  const timeline = scope.run(() => createTimeline(state))!;
  const kit = initChatDb(ME, async () => undefined);
  state.chatDbKitRef.value = kit;
  state.activeRoomId.value = ROOM;
  await expect.poll(() => timeline.isReady).toBe(true);
  const shown = () => timeline.messages.map(({ content }) => content);
  const write = (content: string) =>
    kit.send({ message: { roomId: ROOM, senderId: ME, content }, type: "send_message", payload: { content } });

  vi.spyOn(kit.outbox, "submitAll").mockRejectedValueOnce(new Error("disk full"));
  const refused = write("refused");
  const stored = [write("one"), write("two")];
  expect(shown()).toEqual(["refused", "one", "two"]);
  await expect(refused).rejects.toThrow("disk full");
  expect(shown()).toEqual(["one", "two"]);
  const [[one]] = await Promise.all(stored);
  expect(shown()).toEqual(["one", "two"]);
  await kit.messages.softDelete(one.clientId);
  await expect.poll(shown).toEqual(["two"]);
});
