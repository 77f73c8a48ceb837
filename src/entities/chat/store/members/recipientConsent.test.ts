import { server, until } from "#entities/chat/matrix/testServer";
import { endAll, signIn } from "../testAccounts";
import { afterAll, afterEach, expect, it, vi } from "vitest";

const { isUnencryptedRoom } = await import("#entities/chat/crypto/index");
const { getJoinRule, PEER_TYPE } = await import("#entities/chat/matrix/index");
const { findOrCreateDirectRoom } = await import("#entities/chat/contacts/directRoom");
const { hexEncodeName } = await import("#entities/platform/hexName");
const { setRecipientConsent } = await import("./recipientConsent");
const { joinRoomById, peekRoom } = await import("./joiningRooms");
const { createGroup } = await import("./newGroup");
const { loadRoomMessages } = await import("../conversation/loadHistory");
const { refreshRoomsNow } = await import("../rooms/refreshRooms");
const { shownRoom } = await import("../rooms/roomMirror");
const { setActiveRoom } = await import("../conversation/openRoom");

vi.spyOn(console, "warn").mockImplementation(() => {});
afterEach(endAll);
afterAll(() => server.close());

type Person = Awaited<ReturnType<typeof signIn>>;

/** Writes a text as the composer does: the outbox sends it, unless it has to wait for the user's consent. */
const write = (person: Person, roomId: string, content: string) =>
  person.run(() =>
    person.kit.outbox.submit({ roomId, senderId: person.address, content }, "send_message", { content }),
  );
const storedRoom = (person: Person, roomId: string) => person.kit.rooms.getRoom(roomId);
/**
 * Expects a question to the user: may these people, who could not read earlier messages, read the waiting ones? The value has
 * their hex names, or "everybody" if the group is public. It is undefined without a question.
 */
const expectNewReaders = (person: Person, roomId: string) =>
  expect.poll(async () => (await storedRoom(person, roomId))?.newReaders, { timeout: 5000 });
const answerConsentQuestion = async (person: Person, roomId: string, mayRead: boolean) => {
  const { newReaders } = (await storedRoom(person, roomId))!;
  await person.run(() => setRecipientConsent(person.state, roomId, newReaders!, mayRead));
};

/** The texts as this person can read them, "?" for one that they can't decrypt, and the unencrypted ones. Oldest first. */
async function textsAt(person: Person, roomId: string): Promise<{ readable: string[]; unencrypted: string[] }> {
  const { events } = await person.client.fetchHistory(roomId);
  const texts = events.filter(({ type }) => type === "m.room.message").toReversed();
  const crypto = await person.run(() => person.state.hcrypto.value!.addRoom({ roomId }));
  const readText = (event: (typeof texts)[number]) =>
    event.content.msgtype === "m.text"
      ? event.content.body
      : crypto.decryptEvent(event).then(
          ({ body }) => body,
          () => "?",
        );
  return {
    readable: await Promise.all(texts.map(readText)),
    unencrypted: texts.filter(({ content }) => content.msgtype === "m.text").map(({ content }) => content.body),
  };
}

async function join(person: Person, roomId: string): Promise<void> {
  await until(() => person.membershipOf(roomId) === "invite");
  await person.client.joinRoom(roomId);
}

/** Creates a private group, which the others join. Returns its id. */
async function newGroup(...people: Person[]): Promise<string> {
  const [anna, ...others] = people;
  const addresses = others.map(({ address }) => address);
  const roomId = await anna.run(() =>
    createGroup(anna.state, { name: "Lake house", idempotencyKey: "1", people: addresses }),
  );
  await Promise.all(others.map((person) => join(person, roomId)));
  await until(() => storedRoom(others[0], roomId));
  return roomId;
}

/** A conversation of Anna and Ben. Eve is not in it yet. */
async function newConversation() {
  const [anna, ben, eve] = [await signIn(), await signIn(), await signIn()];
  const roomId = (await anna.run(() => findOrCreateDirectRoom(anna.client, ben.address)))!;
  await join(ben, roomId);
  await until(async () => (await storedRoom(anna, roomId))?.peer);
  return { anna, ben, eve, roomId };
}

it("after a private group was made public, messages are sent unencrypted only with the user's consent", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = await newGroup(anna, ben);
  ben.kit.outbox.setOnline(false);
  await write(ben, roomId, "early");
  await anna.client.sendStateEvent(roomId, "m.room.join_rules", { join_rule: "public" });
  await until(() => getJoinRule(ben.client.getRoom(roomId)) === "public");
  ben.kit.outbox.setOnline(true);
  await expectNewReaders(ben, roomId).toBe("everybody");
  await answerConsentQuestion(ben, roomId, false);
  expect((await ben.kit.messages.getMessages(roomId, 1))[0].status).toBe("failed");
  ben.kit.outbox.setOnline(false);
  ben.kit.outbox.setOnline(true);

  await write(ben, roomId, "wrong chat");
  await expectNewReaders(ben, roomId).toBe("everybody");
  await ben.kit.messages.softDelete((await ben.kit.messages.getMessages(roomId, 1))[0].clientId);
  await expectNewReaders(ben, roomId).toBeUndefined();

  await write(ben, roomId, "late");
  await expectNewReaders(ben, roomId).toBe("everybody");
  expect((await textsAt(anna, roomId)).readable).toEqual([]);
  await answerConsentQuestion(ben, roomId, true);
  await expect.poll(() => textsAt(anna, roomId)).toEqual({ readable: ["late"], unencrypted: ["late"] });
});

it("a member who was offline can read messages from before the group was made public", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = await newGroup(anna, ben);
  await ben.close();
  await write(anna, roomId, "before");
  await expect.poll(() => textsAt(anna, roomId)).toEqual({ readable: ["before"], unencrypted: [] });
  await anna.client.sendStateEvent(roomId, "m.room.join_rules", { join_rule: "public" });
  const reloaded = await signIn({ address: ben.address });
  await reloaded.run(() => {
    setActiveRoom(reloaded.state, roomId);
    return loadRoomMessages(reloaded.state, roomId);
  });
  await expect.poll(() => reloaded.shown().at(-1)?.content, { timeout: 5000 }).toBe("before");
});

it("a new device asks for consent in a group that was made public earlier, but not after joining a public group", async () => {
  const [anna, ben, eve] = [await signIn(), await signIn(), await signIn()];
  const roomId = await newGroup(anna, ben);
  await anna.client.sendStateEvent(roomId, "m.room.join_rules", { join_rule: "public" });
  for (const [device, person] of [ben, anna].entries()) {
    // the server could forge the event that makes the group public
    const newDevice = await signIn({ address: person.address, device: `new ${device}` });
    await write(newDevice, roomId, "for us");
    await expectNewReaders(newDevice, roomId).toBe("everybody");
  }
  await eve.kit.eventWriter.ensureRoomExists(roomId); // its messages may be stored first
  await eve.run(() => joinRoomById(eve.state, roomId));
  await write(eve, roomId, "for all");
  await expect.poll(() => textsAt(anna, roomId)).toEqual({ readable: ["for all"], unencrypted: ["for all"] });
  expect((await storedRoom(eve, roomId))?.newReaders).toBeUndefined();
});

it.each(["available", "withheld"])(
  "a new device asks for consent in a conversation of two disguised as a public group, with the peer record %s",
  async (record) => {
    const { anna, ben, eve, roomId } = await newConversation();
    await ben.client.sendStateEvent(roomId, "m.room.name", { name: "Market" });
    await ben.client.sendStateEvent(roomId, "m.room.canonical_alias", {});
    for (const mark of [1, 2])
      await ben.client.sendStateEvent(roomId, "m.room.join_rules", { join_rule: "public", mark });
    await eve.client.joinRoom(roomId);
    await anna.client.setDisplayName("Anna Maria");
    const isRecorded = () => !!anna.client.getRoom(roomId)?.getAccountData(PEER_TYPE)?.getContent().sealed;
    await until(isRecorded);
    if (record === "withheld") await anna.client.setRoomAccountData(roomId, PEER_TYPE, {});
    const newDevice = await signIn({ address: anna.address, device: "new" });
    await write(newDevice, roomId, "between us");
    await expectNewReaders(newDevice, roomId).toBe(record === "available" ? hexEncodeName(eve.address) : "everybody");
    expect((await textsAt(ben, roomId)).readable).toEqual([]);
  },
);

it.each([
  ["stored", () => {}],
  ["known, but not stored", ({ kit }: Person, roomId: string) => kit.db.rooms.delete(roomId)],
  [
    "stored as an invitation",
    ({ kit }: Person, roomId: string) => kit.rooms.updateRoom(roomId, { peer: undefined, members: [] }),
  ],
])(
  "a third person who joined before a new device saw the conversation can't read its messages without consent: %s",
  async (_, prepare) => {
    const { anna, ben, eve, roomId } = await newConversation();
    await ben.client.invite(roomId, eve.userId);
    await join(eve, roomId);
    const newDevice = await signIn({ address: anna.address, device: "new" });
    await until(async () => (await storedRoom(newDevice, roomId))?.peer);
    await prepare(newDevice, roomId);
    await write(newDevice, roomId, "for Ben");
    await until(async () => (await newDevice.kit.db.pendingOps.toCollection().first())?.nextAttemptAt !== 0);
    await newDevice.run(() => refreshRoomsNow(newDevice.state));
    await expectNewReaders(newDevice, roomId).toBe(hexEncodeName(eve.address));
    await answerConsentQuestion(newDevice, roomId, false);
    await expect
      .poll(async () => [(await textsAt(ben, roomId)).readable, (await textsAt(eve, roomId)).readable])
      .toEqual([["for Ben"], ["?"]]);
  },
);

it("a group of two stays encrypted when the server claims that it has 50 members", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = await newGroup(anna, ben);
  anna.client.getRoom(roomId)!.currentState.setJoinedMemberCount(50);
  await write(anna, roomId, "for two");
  await expect.poll(() => textsAt(ben, roomId)).toEqual({ readable: ["for two"], unencrypted: [] });
});

it("a conversation of two stays encrypted when the other person or the server disguises it as a public group", async () => {
  const { anna, ben, eve, roomId } = await newConversation();
  await ben.client.sendStateEvent(roomId, "m.room.name", { name: "Market" });
  await ben.client.sendStateEvent(roomId, "m.room.canonical_alias", {});
  await ben.client.sendStateEvent(roomId, "m.room.join_rules", { join_rule: "public" });
  await anna.close();
  const reloaded = await signIn({ address: anna.address }); // the page is reloaded
  await until(() => getJoinRule(reloaded.client.getRoom(roomId)) === "public");
  const notMarket = expect.not.stringContaining("Market");
  expect(shownRoom(reloaded.state, roomId)).toMatchObject({ isGroup: false, name: notMarket });
  await write(reloaded, roomId, "between us");
  await expect.poll(() => textsAt(ben, roomId)).toEqual({ readable: ["between us"], unencrypted: [] });

  await eve.client.joinRoom(roomId);
  await until(() => reloaded.client.getRoom(roomId)!.getMember(eve.userId));
  await until(() => shownRoom(reloaded.state, roomId)?.isGroup);
  expect(shownRoom(reloaded.state, roomId)?.name).toEqual(notMarket);
  await write(reloaded, roomId, "not for Eve");
  await expectNewReaders(reloaded, roomId).toBe(hexEncodeName(eve.address));
  expect((await textsAt(ben, roomId)).readable).toEqual(["between us"]);
  await answerConsentQuestion(reloaded, roomId, false);
  await expect.poll(() => textsAt(ben, roomId)).toEqual({ readable: ["between us", "not for Eve"], unencrypted: [] });
  expect((await textsAt(eve, roomId)).readable).toEqual(["?", "?"]);
  await reloaded.run(() => setRecipientConsent(reloaded.state, roomId, hexEncodeName(eve.address), true));
  await write(reloaded, roomId, "for three");
  for (const person of [ben, eve])
    await expect.poll(async () => (await textsAt(person, roomId)).readable.at(-1)).toBe("for three");
});

it("a group that grows to 50 members needs consent before messages are sent unencrypted, also on a new device", async () => {
  const [anna, ben] = [await signIn(), await signIn()];
  const roomId = await newGroup(anna, ben);
  const request = async (method: string, path: string, body: object, token?: string) => {
    const headers = token ? { Authorization: `Bearer ${token}` } : undefined;
    const url = `${server.urls.main}/_matrix/client/v3${path}`;
    return await (await fetch(url, { method, headers, body: JSON.stringify(body) })).json();
  };
  const tokens: string[] = [];
  const letIn = async (n: number) => {
    await anna.client.invite(roomId, anna.client.matrixId(`guest${n}`));
    await request("POST", `/join/${encodeURIComponent(roomId)}`, {}, tokens[n]);
  };
  for (let n = 0; n < 48; n++) {
    const account = { username: `guest${n}`, password: "x", auth: { type: "m.login.dummy" } };
    tokens.push((await request("POST", "/register", account)).access_token);
    await letIn(n);
  }
  expect((await peekRoom(anna.state, roomId))?.isEncrypted).toBe(false);
  await until(() => isUnencryptedRoom(anna.client.getRoom(roomId)!));
  await write(anna, roomId, "for us");
  await expectNewReaders(anna, roomId).toBe("everybody");
  const newDevice = await signIn({ address: ben.address, device: "new" });
  await write(newDevice, roomId, "for us, too");
  await expectNewReaders(newDevice, roomId).toBe("everybody");
  expect((await textsAt(ben, roomId)).readable).toEqual([]);
  await answerConsentQuestion(anna, roomId, true);
  await expect.poll(async () => (await textsAt(ben, roomId)).unencrypted).toEqual(["for us"]);

  await anna.client.kick(roomId, newDevice.client.matrixId("guest0"));
  await until(async () => !(await storedRoom(anna, roomId))?.isOpen);
  await expectNewReaders(newDevice, roomId).toBeUndefined();
  expect((await textsAt(ben, roomId)).unencrypted).toEqual(["for us"]);

  // the consent stays while people join and leave, but is needed again once the group is public
  await letIn(0);
  await until(() => isUnencryptedRoom(anna.client.getRoom(roomId)!));
  await write(anna, roomId, "for all of us");
  await expect.poll(async () => (await textsAt(ben, roomId)).unencrypted, { timeout: 5000 }).toContain("for all of us");
  await anna.client.sendStateEvent(roomId, "m.room.join_rules", { join_rule: "public" });
  await until(() => getJoinRule(anna.client.getRoom(roomId)) === "public");
  await write(anna, roomId, "for everybody");
  await expectNewReaders(anna, roomId).toBe("everybody");
});

it("a new member of a group can't read edits of messages from before they joined", async () => {
  const [anna, ben, eve] = [await signIn(), await signIn(), await signIn()];
  const roomId = await newGroup(anna, ben);
  await write(anna, roomId, "old");
  await expect.poll(async () => (await textsAt(ben, roomId)).readable).toEqual(["old"]);
  await anna.client.invite(roomId, eve.userId);
  await join(eve, roomId);
  await write(anna, roomId, "for three");
  await expect.poll(async () => (await textsAt(eve, roomId)).readable).toEqual(["?", "for three"]);
  const [{ eventId }] = await anna.kit.messages.getMessages(roomId, 2);
  await anna.run(() => anna.kit.own.run("edit", eventId!, "new"));
  await expect.poll(async () => (await textsAt(ben, roomId)).readable).toEqual(["old", "for three", "new"]);
  expect((await textsAt(eve, roomId)).readable).toEqual(["?", "for three", "?"]);

  await anna.client.kick(roomId, ben.userId); // nobody else could read the old one
  await until(() => anna.client.getRoom(roomId)!.getMember(ben.userId)!.membership === "leave");
  await anna.run(() => anna.kit.own.run("edit", eventId!, "newest"));
  await write(anna, roomId, "for two");
  await expect.poll(async () => (await textsAt(eve, roomId)).readable).toEqual(["?", "for three", "?", "?", "for two"]);
  expect((await textsAt(anna, roomId)).readable[3]).toBe("newest"); // as on her other devices
});

it("the consent for a large group ends once the group is small", async () => {
  const [anna, ben, eve] = [await signIn(), await signIn(), await signIn()];
  const roomId = await newGroup(anna, ben, eve);
  await anna.kit.rooms.updateRoom(roomId, { isOpenWhenLarge: true });
  await until(() => anna.state.rooms.storedRoomMap.value.get(roomId)?.isOpenWhenLarge);
  await anna.client.kick(roomId, eve.userId);
  await until(async () => !(await storedRoom(anna, roomId))?.isOpenWhenLarge);
});

it("writes peer records one after the other when many chats have changed", async () => {
  const anna = await signIn();
  const write = vi.spyOn(anna.client, "setRoomAccountData").mockReturnValue(new Promise(() => {}));
  for (const ben of [await signIn(), await signIn(), await signIn()])
    await anna.run(() => findOrCreateDirectRoom(anna.client, ben.address));
  await until(() => write.mock.calls.length);
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect(write).toHaveBeenCalledOnce();
});
