import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "../testAccounts";
import { type Device, edit, open, pair, sees, texts, write } from "../testConversations";
import { afterAll, afterEach, describe, expect, it, vi } from "vitest";
import { watch } from "vue";

const { WITHOUT_TRACE } = await import("#entities/chat/db/index");
const { loadPinnedMessages, pinMessage, unpinMessage } = await import("../conversation/pinnedMessages");
const { ensureRoomCrypto } = await import("../ensureRoomCrypto");
const { submitEdit } = await import("#entities/chat/outbox/index");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

it("shows the same edits, reactions, deletions and pins on all devices, live and from the history", async () => {
  const { anna, ben, roomId } = await pair();
  const phone = await signIn({ address: anna.address, device: "-phone" });
  for (const device of [anna, ben, phone]) await open(device, roomId);
  const react = (device: Device, target: string, key: string) => device.client.sendReaction(roomId, target, key);

  const first = await ben.say(roomId, "first");
  const second = await ben.say(roomId, "second");
  const third = await anna.say(roomId, "third");
  for (const device of [anna, ben, phone]) await sees(device, ["first", "second", "third"]);

  const info = { mimetype: "image/png", caption: "the lake" };
  const picture = await ben.client.sendEncryptedText(roomId, { msgtype: "m.image", body: "the lake", url: "", info });
  await edit(ben, roomId, picture, "our lake");
  await edit(ben, roomId, first, "FIRST");
  await edit(anna, roomId, second, "forged");
  await react(anna, first, "👍");
  const taken = await react(ben, first, "👍");
  const last = await react(ben, third, "🎉");
  await anna.client.redactEvent(roomId, third);
  await ben.client.redactEvent(roomId, taken);
  await ben.client.redactEvent(roomId, last);
  await anna.run(() => Promise.all([second, first].map((id) => pinMessage(anna.state, id))));

  const summary = (device: Device) => ({
    texts: device
      .shown()
      .filter(({ type }) => type === "text")
      .map(({ content, edited, deleted }) => [content, !!edited, !!deleted]),
    captions: device.shown().flatMap(({ fileInfo }) => fileInfo?.caption ?? []),
    reactions: device
      .shown()
      .map(({ reactions = {} }) => Object.entries(reactions).map(([key, { users }]) => [key, users]))
      .flat(),
    pins: device.state.conversation.pinnedMessages.value.map(({ id }) => id),
  });
  const expected = {
    texts: [
      ["FIRST", true, false],
      ["second", false, false],
      ["", false, true],
    ],
    captions: ["our lake"],
    reactions: [["👍", [anna.address]]],
    pins: [second, first],
  };
  for (const device of [anna, ben, phone]) await expect.poll(() => summary(device)).toEqual(expected);

  const tablet = await signIn({ address: anna.address, device: "-tablet" });
  await open(tablet, roomId);
  await expect.poll(() => summary(tablet)).toEqual(expected);

  await edit(ben, roomId, second, "SECOND");
  await ben.client.redactEvent(roomId, first);
  const pinned = () => tablet.state.conversation.pinnedMessages.value.map(({ content }) => content);
  await expect.poll(() => pinned()).toEqual(["SECOND"]);
});

it("ignores pins of messages from other rooms, and marks messages that another member has deleted", async () => {
  const { anna, ben, roomId } = await pair();
  const { room_id: elsewhere } = await ben.client.createRoom({ name: "Garden", invite: [anna.userId] });
  await anna.client.joinRoom(elsewhere);
  const key = await ben.client.sendText(elsewhere, "take the key");
  await until(() => anna.kit.messages.getByEventId(key));

  await open(anna, roomId);
  const promise = await anna.say(roomId, "you promised it");
  const [hello, slip] = [await ben.say(roomId, "hello"), await ben.say(roomId, "slip")];
  await ben.client.sendStateEvent(roomId, "m.room.pinned_events", { pinned: [key, hello] });
  await expect
    .poll(() => anna.state.conversation.pinnedMessages.value.map(({ content }) => content))
    .toEqual(["hello"]);

  for (const id of [promise, slip]) await ben.client.redactEvent(roomId, id, WITHOUT_TRACE);
  await sees(anna, ["", "hello"]);
  const phone = await signIn({ address: anna.address, device: "-phone" });
  await open(phone, roomId);
  await sees(phone, ["", "hello"]);
});

it("hides pinned messages that were encrypted before the user joined", async () => {
  const [anna, ben, cara] = [await signIn(), await signIn(), await signIn()];
  const { room_id: roomId } = await anna.client.createRoom({ name: "Garden", invite: [cara.userId] });
  await until(() => anna.client.getRoom(roomId));
  const before = await anna.say(roomId, "before");
  await anna.client.invite(roomId, ben.userId);
  await ben.client.joinRoom(roomId);
  await until(() => anna.client.getRoom(roomId)?.getJoinedMemberCount() === 2);
  const since = await anna.say(roomId, "since");
  await anna.client.sendStateEvent(roomId, "m.room.pinned_events", { pinned: [before, since] });
  await open(ben, roomId);
  await expect.poll(() => ben.state.conversation.pinnedMessages.value.map(({ content }) => content)).toEqual(["since"]);
});

it("pins and unpins at once, and undoes it if the server refuses", async () => {
  const { anna, roomId } = await pair();
  await open(anna, roomId);
  const [first, second] = [await anna.say(roomId, "first"), await anna.say(roomId, "second")];
  await sees(anna, ["first", "second"]);
  const pins = () => anna.state.conversation.pinnedMessages.value.map(({ content }) => content);
  expect(await anna.run(() => pinMessage(anna.state, first))).toBe(true);

  server.controls.delay("m.room.pinned_events", 500, Infinity);
  const changes = anna.run(() => [unpinMessage(anna.state, first), pinMessage(anna.state, second)]);
  await until(() => pins().join() === "second");
  const seen = new Set<string>();
  const stop = watch(anna.state.conversation.pinnedMessages, () => seen.add(pins().join()), { flush: "sync" });
  expect(await Promise.all(changes)).toEqual([true, true]);
  stop();
  expect([...seen]).toEqual(["second"]);

  server.controls.fail(/PUT.*m\.room\.pinned_events/, 403, "M_FORBIDDEN");
  const refused = anna.run(() => pinMessage(anna.state, first));
  await until(() => pins().join() === "second,first");
  expect(await refused).toBe(false);
  expect(pins()).toEqual(["second"]);

  const late = Promise.withResolvers<never[]>();
  vi.spyOn(anna.kit.messages, "getByEventIds").mockReturnValueOnce(late.promise);
  const earlier = anna.run(() => loadPinnedMessages(anna.state, roomId));
  await anna.run(() => unpinMessage(anna.state, second));
  late.resolve([]);
  await earlier;
  expect(pins()).toEqual([]);
});

it("shows a message as soon as its keys arrive", async () => {
  const { anna, ben, roomId } = await pair();
  const hcrypto = anna.state.hcrypto.value!;
  const helpers = hcrypto.helpers!;
  hcrypto.setHelpers({ ...helpers, getUsersInfo: () => Promise.reject(new Error("no network")) });
  await open(anna, roomId);
  await ben.say(roomId, "early");
  await expect.poll(() => anna.shown().at(-1)).toMatchObject({ decryptionStatus: "pending" });
  hcrypto.setHelpers(helpers);
  await anna.run(() => hcrypto.rooms.get(roomId)!.prepare(true));
  await expect.poll(() => texts(anna)).toEqual(["early"]);
  await expect.poll(() => anna.state.rooms.sortedRooms.value[0].lastMessage?.content).toBe("early");
});

it("shows readable pins while others are being decrypted", async () => {
  const { anna, ben, roomId } = await pair();
  await open(anna, roomId);
  const crypto = (await anna.run(() => ensureRoomCrypto(anna.state, roomId)))!;
  const keys = Promise.withResolvers<never>();
  const decrypting = vi.spyOn(crypto, "decryptEvent").mockReturnValue(keys.promise);
  const pinned = [await ben.say(roomId, "early"), await ben.client.sendText(roomId, "plain")];
  await ben.client.sendStateEvent(roomId, "m.room.pinned_events", { pinned });
  const pins = () => anna.state.conversation.pinnedMessages.value.map(({ content }) => content);
  await expect.poll(pins).toEqual(["plain"]);
  decrypting.mockRestore();
  keys.reject(new Error("no keys"));
  await expect.poll(pins).toEqual(["early", "plain"]);
  expect(pins()[anna.state.conversation.pinnedMessageIndex.value]).toBe("plain"); // as before, since the user may be about to press it
});

it("shows a message that was sent twice only once, and a deleted message without its edit", async () => {
  const { anna, ben, roomId } = await pair();
  for (const device of [anna, ben]) await open(device, roomId);
  const { outbox, eventWriter } = anna.kit;
  const atServer = async () => (await ben.client.fetchHistory(roomId)).events;
  const { clientId } = await write(anna, roomId, "Yes");
  await sees(ben, ["Yes"]);

  server.controls.forgetTransactions();
  const path = `/rooms/${encodeURIComponent(roomId)}/send/m.room.message/${clientId}`;
  const { content: sent } = (await atServer())[0];
  await anna.client.client!.http.authedRequest("PUT" as never, path, undefined, sent); // as the browser does by itself
  await until(async () => (await atServer())[0].type === "m.room.redaction");
  await write(anna, roomId, "Yes");
  await sees(ben, ["Yes", "Yes"]);

  const { id } = anna.shown().at(-1)!;
  await submitEdit(outbox, id, "No");
  await sees(ben, ["Yes", "No"]);
  await eventWriter.delete(roomId, id);
  await outbox.enqueue("delete_message", roomId, { eventId: id });
  const tablet = await signIn({ address: ben.address, device: "-tablet" });
  await open(tablet, roomId);
  for (const device of [anna, ben, tablet]) await sees(device, ["Yes", ""]);
  await expect.poll(() => tablet.state.rooms.sortedRooms.value[0].lastMessage?.id).toBe(tablet.shown().at(-1)!.id);

  await write(anna, roomId, "Bye"); // after only changes, a new client could not know what came before them
  await sees(ben, ["Yes", "", "Bye"]);
  await endAll();
  const again = await signIn({ address: ben.address });
  const fetchHistory = vi.spyOn(again.client, "fetchHistory");
  await open(again, roomId);
  expect(fetchHistory).not.toHaveBeenCalled(); // nothing seems to be missing
});

it("retries to store an edit and a deletion", async () => {
  const { anna, ben, roomId } = await pair();
  await open(anna, roomId);
  const [edited, deleted] = [await ben.client.sendText(roomId, "one"), await ben.client.sendText(roomId, "two")];
  await sees(anna, ["one", "two"]);
  const { eventWriter } = anna.kit;
  vi.spyOn(eventWriter, "writeEdit").mockRejectedValueOnce(new Error("no room"));
  vi.spyOn(eventWriter, "writeRedaction").mockRejectedValueOnce(new Error("no room"));
  const change = { "m.relates_to": { rel_type: "m.replace", event_id: edited }, "m.new_content": { body: "three" } };
  await ben.client.client!.sendMessage(roomId, { msgtype: "m.text", body: "* three", ...change } as never);
  await ben.client.redactEvent(roomId, deleted);
  await sees(anna, ["three", ""]);
});

describe("while a message is being decrypted", () => {
  /** Ben sends a message whose decryption on Anna's device lasts until `release` is called. */
  async function sendUndecrypted() {
    const { anna, ben, roomId } = await pair();
    await open(anna, roomId);
    const crypto = (await anna.run(() => ensureRoomCrypto(anna.state, roomId)))!;
    const gate = Promise.withResolvers<void>();
    const decrypt = crypto.decryptEvent.bind(crypto);
    const decrypting = vi.spyOn(crypto, "decryptEvent").mockImplementation(async (event) => {
      const body = await decrypt(event);
      await gate.promise;
      return body;
    });
    const eventId = await ben.say(roomId, "decrypted late");
    await until(() => decrypting.mock.calls.length);
    return { anna, ben, roomId, eventId, release: gate.resolve };
  }

  it("applies a deletion", async () => {
    const { anna, ben, roomId, eventId, release } = await sendUndecrypted();
    await ben.client.redactEvent(roomId, eventId);
    await until(() => anna.client.getRoom(roomId)?.findEventById(eventId)?.isRedacted());
    release();
    await expect.poll(() => anna.shown().at(-1)).toMatchObject({ id: eventId, deleted: true, content: "" });
  });
});
