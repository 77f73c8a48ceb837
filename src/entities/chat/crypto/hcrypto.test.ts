import "fake-indexeddb/auto";
import { base64 } from "@scure/base";
import Dexie from "dexie";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import { afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { base64Text } from "#entities/chat/identifiers";
import { encryptedSize } from "./encryptedSize";
import { encryptBytes } from "./fileCipher";
import { computeSharedSecrets } from "./sharedSecrets";
import { eventOf, say, TestRoom, type Party } from "./testParties";

vi.mock(import("./sharedSecrets"), { spy: true });

// Node has no web workers, so this tests the code on the page. For the worker see worker.browser.test.ts.
beforeAll(() => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
});

afterEach(() => void vi.useRealTimers());

async function meet(isDirect: boolean, ...ids: string[]) {
  const shared = new TestRoom(isDirect);
  const parties: Party[] = [];
  for (const id of ids) parties.push(await shared.join(id));
  for (const { room } of parties) await room.prepare();
  return { shared, parties };
}

const keyEvents = (shared: TestRoom) => shared.state.filter((event) => event.type === "m.room.encryption");

it.each([true, false])(
  "a client with a wrong profile id can exchange texts and files (one-to-one: %s)",
  async (isDirect) => {
    const { shared, parties } = await meet(isDirect, "bb", "aa", "cc"); // in the order of their profile ids
    const early = eventOf("aa", await parties[1].room.encryptEvent("before"));
    shared.profiles.set("aa", { ...shared.profiles.get("aa")!, source: { id: 7 } });
    const misinformed = await shared.join("aa", { service: parties[1].hcrypto.service });
    expect(await say(misinformed, "hi", misinformed, ...parties)).toEqual(Array(4).fill("hi"));
    expect(await say(parties[0], "hello", misinformed)).toEqual(["hello"]);
    const { file, secrets } = await misinformed.room.encryptFile(new File(["photo"], "a.jpg"));
    const carrier = { ...eventOf("aa", {} as never), content: { info: { secrets } } };
    for (const { room } of [misinformed, ...parties])
      expect(await (await room.decryptFile(file, await room.decryptKey(carrier))).text()).toBe("photo");
    expect((await misinformed.room.decryptEvent(early)).body).toBe("before");
  },
);

describe("one-to-one texts", () => {
  it("match a ciphertext that was computed independently", async () => {
    const { parties } = await meet(true, "aa", "bb");
    parties[0].hcrypto.setBlock({ height: 1_234_567 });
    parties[0].hcrypto.setBlock({ height: 5 });
    const content = await parties[0].room.encryptEvent("Hello, Мир! This is a text.");
    expect(content).toMatchObject({ msgtype: "m.encrypted", block: 1_234_567, version: 2 });
    const entries = JSON.parse(base64Text.decode(content.body));
    expect(Object.keys(entries)).toEqual(["bb"]);
    expect(entries.bb.encrypted).toBe("dBv/wjHrpamZBiuH/dOdOfQXA151qlrS5XNSU17mpeNpCGBmyOM6kOA6GyjUOg==");
    expect(base64.decode(entries.bb.nonce)).toHaveLength(32);
  });

  it("have different ciphertexts, even for the same text, while the height of the chain is unknown", async () => {
    const { parties } = await meet(true, "aa", "bb");
    const contents = await Promise.all(["hi", "hi"].map((text) => parties[0].room.encryptEvent(text)));
    const [first, second] = contents.map(({ body }) => JSON.parse(base64Text.decode(body)).bb.encrypted);
    expect(first).not.toBe(second);
  });

  it("use the same shared secret with and without precomputed tables", async () => {
    const { parties } = await meet(true, "aa", "bb");
    const [a, b] = parties.map(({ hcrypto }) => hcrypto);
    const users = [a, b].map(({ user }) => user!.userinfo);
    const compute = (block: number) =>
      computeSharedSecrets({ users, privateKeys: a.privateKeys, block, targetUserIds: ["bb"] });
    const first = await compute(0);
    for (let block = 1; block < 60; block++) await compute(block);
    expect(await compute(0)).toEqual(first);
  });

  it("can be read by both sides, even after one has left", async () => {
    const { shared, parties } = await meet(true, "aa", "bb");
    const [a, b] = parties;
    expect(await say(a, "hi", a, b)).toEqual(["hi", "hi"]);
    expect(await say(b, "", a, b)).toEqual(["", ""]);
    shared.setMembership("bb", "leave");
    expect(a.room.canBeEncrypt()).toBe(true);
    expect(await say(a, "come back", b)).toEqual(["come back"]);
  });

  it("are encrypted with unconfirmed keys only until another proxy responds", async () => {
    const { shared, parties } = await meet(true, "aa", "bb");
    const honest = shared.profiles.get("bb")!;
    const { keys } = shared.profiles.get("aa")!;
    shared.profiles.set("bb", { ...honest, keys, source: { id: 2, unconfirmed: true } });
    const fresh = await shared.join("aa");
    const premature = eventOf("aa", await fresh.room.encryptEvent("too early"));
    await expect(parties[1].room.decryptEvent(premature)).rejects.toThrow();
    shared.profiles.set("bb", honest);
    vi.setSystemTime(Date.now() + 31_000);
    expect(await say(fresh, "now", parties[1])).toEqual(["now"]);
  });

  it("are decrypted together with one request for keys and one computed secret", async () => {
    const { shared, parties } = await meet(true, "aa", "bb");
    parties[0].hcrypto.setBlock({ height: 2 });
    const events = await Promise.all(
      Array.from({ length: 20 }, async (_, i) => eventOf("aa", await parties[0].room.encryptEvent(`text ${i}`))),
    );
    const reader = await shared.join("bb");
    reader.hcrypto.rooms.clear();
    const room = reader.hcrypto.addRoom({ roomId: "!room:server" });
    const onKeysLoaded = vi.fn();
    reader.hcrypto.onKeysLoaded = onKeysLoaded;
    shared.profileRequests.length = 0;
    vi.mocked(computeSharedSecrets).mockClear();
    const early = reader.hcrypto.rooms.get("!room:server")!;
    const texts = await Promise.all(events.map(async (event) => (await early.decryptEvent(event)).body));
    expect(texts).toEqual(events.map((_, i) => `text ${i}`));
    await room;
    expect(shared.profileRequests).toEqual([["aa", "bb"]]);
    expect(computeSharedSecrets).toHaveBeenCalledTimes(1);
    expect(onKeysLoaded).toHaveBeenCalledTimes(1);
  });

  it("can be decrypted after the sender has published new keys", async () => {
    const { shared, parties } = await meet(true, "aa", "bb");
    const renewed = await shared.join("aa", { keySeed: "other" });
    await renewed.room.prepare();
    vi.setSystemTime(Date.now() + 60_001);
    expect(await say(renewed, "new keys", parties[1])).toEqual(["new keys"]);
  });

  it.each([
    ["*", "Not hcrypto format (body is not JSON)"],
    ["YQ", "Not hcrypto format (body is not JSON)"],
    ["Y", "Invalid Base64 in body"],
    [base64Text.encode("{"), "Not hcrypto format (JSON parse failed)"],
    [base64Text.encode("{}"), "Empty encrypted body"],
    [base64Text.encode('{"cc":{"encrypted":"AA==","nonce":"AA=="}}'), "no encrypted payload for this user"],
    [base64Text.encode('{"bb":{"encrypted":"AA==","nonce":"AA=="}}'), "AES-SIV: ciphertext is truncated"],
  ])("with the body %j are rejected", async (body, error) => {
    const { parties } = await meet(true, "aa", "bb");
    const event = eventOf("aa", { msgtype: "m.encrypted", body, block: 1, version: 2 });
    await expect(parties[1].room.decryptEvent(event)).rejects.toThrow(error);
  });
});

describe("group texts", () => {
  it("can be read by all members, with one published key", async () => {
    const { shared, parties } = await meet(false, "aa", "bb", "cc");
    const [a, b, c] = parties;
    expect(await say(a, "one", a, b, c)).toEqual(["one", "one", "one"]);
    expect(await say(a, "two", a, b, c)).toEqual(["two", "two", "two"]);
    const hash = "c61d5e571e5ebfc563d4563a6c382c3a"; // of "bb", "cc" and the suffix
    const [event, ...others] = keyEvents(shared);
    expect(others).toEqual([]);
    expect(event).toMatchObject({ state_key: `hcrypto.aa.${hash}`, content: { hash, block: 10, version: 2 } });
  });

  it("get a new key when the members change", async () => {
    const { shared, parties } = await meet(false, "aa", "bb", "cc");
    const [a, b, c] = parties;
    const before = eventOf("aa", await a.room.encryptEvent("before"));
    const d = await shared.join("dd");
    expect(await say(a, "welcome", b, c, d)).toEqual(["welcome", "welcome", "welcome"]);
    expect((await b.room.decryptEvent(before)).body).toBe("before");
    await expect(d.room.decryptEvent(before)).rejects.toThrow("emptyforme");

    shared.setMembership("cc", "ban");
    const after = eventOf("aa", await a.room.encryptEvent("after"));
    await expect(c.room.decryptEvent(after)).rejects.toThrow("emptyforme");
    expect((await d.room.decryptEvent(after)).body).toBe("after");
  });

  it("can't be read by a member who leaves while the key is being published", async () => {
    const { shared, parties } = await meet(false, "aa", "bb", "cc");
    const [a, b, c] = parties;
    const { service } = a.hcrypto;
    const { sendStateEvent } = service;
    service.sendStateEvent = (...event) => {
      shared.setMembership("cc", "leave");
      return sendStateEvent(...event);
    };
    const after = eventOf("aa", await a.room.encryptEvent("after"));
    await expect(c.room.decryptEvent(after)).rejects.toThrow("emptyforme");
    expect((await b.room.decryptEvent(after)).body).toBe("after");
  });

  it("can be read when two devices of the sender publish the key at the same moment", async () => {
    const { shared, parties } = await meet(false, "aa", "bb", "cc");
    const phone = await shared.join("aa", { live: false });
    const desktop = await shared.join("aa", { live: false });
    const contents = await Promise.all([phone, phone, desktop].map(({ room }, i) => room.encryptEvent(`${i}`)));
    contents.push(await phone.room.encryptEvent("3"));
    expect(keyEvents(shared)).toHaveLength(1);
    const read = contents.map(async (content) => (await parties[1].room.decryptEvent(eventOf("aa", content))).body);
    expect(await Promise.all(read)).toEqual(["0", "1", "2", "3"]);
  });

  it("get a new key when a member has published new keys", async () => {
    const { shared, parties } = await meet(false, "aa", "bb", "cc");
    const [a, , c] = parties;
    for (const text of ["old", "older"]) await say(a, text, c);
    const b = await shared.join("bb", { keySeed: "other" });
    await Promise.all([a, b, c].map(({ room }) => room.prepare(true)));
    expect(await say(a, "new", b, c)).toEqual(["new", "new"]);
  });

  it("are not encrypted for deleted accounts, except for the sender's own", async () => {
    const { shared, parties } = await meet(false, "aa", "bb", "cc");
    const [a, b, c] = parties;
    const { keys, source } = shared.profiles.get("cc")!;
    const deleted = { id: "cc", keys, source: { ...source, k: "", deleted: true } };
    shared.profiles.set("cc", deleted);
    await Promise.all([a, c].map(({ room }) => room.prepare(true)));
    shared.profiles.set("cc", { ...deleted, keys: [] }); // for devices that have not loaded them before
    b.hcrypto.rooms.clear();
    const newDevice = { ...b, room: await b.hcrypto.addRoom({ roomId: b.room.roomId }) };
    await expect.poll(() => newDevice.room.canBeEncrypt()).toBe(true);
    expect(await say(a, "one", newDevice)).toEqual(["one"]);
    expect(await say(newDevice, "two", a)).toEqual(["two"]);
    expect(await say(c, "three", a)).toEqual(["three"]);
    shared.setMembership("bb", "leave");
    expect(a.room.canBeEncrypt()).toBe(true); // else texts would wait for ever
  });

  it("have keys that fit into an event, however many people are invited, and so do files", async () => {
    const { shared, parties } = await meet(false, "a".repeat(68), "b".repeat(68));
    const [a, b] = parties;
    const { keys } = shared.profiles.get(a.id)!;
    // up to 92, earlier versions on the author's other devices make the same key
    for (const [present, numbers] of Object.entries({ 92: 24, 93: 8, 150: 8 })) {
      for (let i = shared.profiles.size + 1; i <= Number(present); i++) {
        const id = `${i}`.padStart(68, "0");
        shared.profiles.set(id, { id, keys, source: { id: i } });
        shared.setMembership(id, "invite");
      }
      expect(await say(a, "welcome", b)).toEqual(["welcome"]);
      const event = keyEvents(shared).at(-1)!;
      expect((await b.room.decryptKey(event)).split(",")).toHaveLength(numbers);
      const { secrets } = await a.room.encryptFile(new Blob(["statutes"]));
      expect(Math.max(...[event.content, secrets].map((one) => JSON.stringify(one).length))).toBeLessThan(64_000);
    }
  });

  it("can be read after another member has overwritten the sender's key, and not with that member's key", async () => {
    const { shared, parties } = await meet(false, "aa", "bb", "cc");
    const [a, b, c] = parties;
    const before = eventOf("aa", await a.room.encryptEvent("before"));
    await say(c, "false", b);
    const [own, foreign] = keyEvents(shared);
    const { hash, keys } = own.content;
    for (let i = 0; i < 3; i++) shared.setState(own.type, own.state_key, "cc", { ...foreign.content, hash });
    const forged = { ...(await c.room.encryptEvent("I am a")), hash: hash as string };
    await expect(b.room.decryptEvent(eventOf("aa", forged))).rejects.toThrow();

    const newDevice = await shared.join("bb");
    expect((await newDevice.room.decryptEvent(before)).body).toBe("before");
    expect(await say(a, "still me", b, c)).toEqual(["still me", "still me"]);
    const restored = keyEvents(shared).find(({ state_key: name }) => name === own.state_key)!;
    expect([restored.sender, restored.content.keys]).toEqual([own.sender, keys]);

    restored.content = own.content = {}; // redacted
    expect(await say(a, "once more", newDevice)).toEqual(["once more"]);
    expect((await (await shared.join("cc")).room.decryptEvent(before)).body).toBe("before");
  });

  it.each([
    ["for non-members", "ee", 0],
    ["with other keys", "cc", 1],
  ])("cause at most one search through the history when their keys are encrypted %s", async (_, reader, searches) => {
    const { shared, parties } = await meet(false, "aa", "bb", "cc");
    const [a, b] = parties;
    const fetchAllEvents = vi.spyOn(b.hcrypto.service, "fetchAllEvents");
    const entry = { encrypted: base64.encode(new Uint8Array(20)), nonce: "AA==" };
    const keys = base64Text.encode(JSON.stringify({ bb: entry, [reader]: entry }));
    const { body } = await a.room.encryptEvent("hidden");
    const events = ["1", "2", "3"].map((hash) => {
      shared.setState("m.room.encryption", `hcrypto.aa.${hash}`, "aa", { hash, keys, block: 10, version: 2 });
      return eventOf("aa", { msgtype: "m.encrypted", body, block: 10, hash });
    });
    const read = await Promise.allSettled(events.map((event) => b.room.decryptEvent(event)));
    expect(read.map(({ status }) => status)).toEqual(["rejected", "rejected", "rejected"]);
    expect(fetchAllEvents).toHaveBeenCalledTimes(searches);
  });
});

it.each([true, false])(
  "an edit can be read by the recipients of the original text, not by new members (one-to-one: %s)",
  async (isDirect) => {
    const { shared, parties } = await meet(isDirect, "aa", "bb");
    const [a, b] = parties;
    if (isDirect) a.room.recipients = ["bb"];
    const old = await a.room.encryptEvent("old");
    const c = await shared.join("cc");
    if (isDirect) a.room.recipients = ["bb", "cc"];
    await a.room.prepare();
    expect(await say(a, "for all", b, c)).toEqual(["for all", "for all"]);
    const correction = eventOf("aa", await a.room.encryptEvent("new", old));
    for (const { room } of [a, b]) expect((await room.decryptEvent(correction)).body).toBe("new");
    await expect(c.room.decryptEvent(correction)).rejects.toThrow(/forme|for this user/);
  },
);

it("group texts don't use a key that the server returns for another set of members", async () => {
  const { shared, parties } = await meet(false, "aa", "bb", "cc");
  const [a, b, c] = parties;
  await say(a, "for three", b, c);
  const [forThree] = keyEvents(shared);
  shared.setMembership("cc", "leave");
  await say(a, "for two", b);
  const forTwo = keyEvents(shared)[1];
  shared.setState(forTwo.type, forTwo.state_key, "aa", { ...forThree.content, hash: forTwo.content.hash });
  const secret = eventOf("aa", await a.room.encryptEvent("secret"));
  expect((await b.room.decryptEvent(secret)).body).toBe("secret");
  await expect(c.room.decryptEvent(secret)).rejects.toThrow("emptyforme");
});

describe("whether a room can and must be encrypted", () => {
  const answers = ({ room }: Party) => [room.canBeEncrypt(), room.requiresEncryption()];

  it("depends on the joined members and their keys", async () => {
    const { shared, parties } = await meet(false, "aa", "bb");
    const [a] = parties;
    expect(answers(a)).toEqual([true, true]);

    const onKeysLoaded = vi.fn();
    a.hcrypto.onKeysLoaded = onKeysLoaded;
    shared.setMembership("cc", "join"); // without keys so far
    await a.room.prepare();
    expect(answers(a)).toEqual([false, true]);
    await a.room.prepare(true);
    expect(onKeysLoaded).toHaveBeenCalledTimes(1); // the second load brought nothing new
    await shared.join("cc");
    await a.room.prepare(true);
    expect(answers(a)).toEqual([true, true]);
    expect(onKeysLoaded).toHaveBeenCalledTimes(2);

    shared.profiles.set("dd", { id: "dd", keys: [], source: { id: 9, k: "" } });
    for (const [membership, isReady] of Object.entries({ invite: true, join: false, leave: true })) {
      shared.setMembership("dd", membership);
      await a.room.prepare();
      await expect.poll(() => [membership, ...answers(a)]).toEqual([membership, isReady, true]);
      expect(a.room.withoutKeys()).toEqual(membership === "leave" ? [] : ["dd"]);
    }

    for (let i = 10; i < 60; i++) shared.setMembership(`${i}`, "leave");
    expect(answers(a)).toEqual([true, true]);
    for (let i = 10; i < 57; i++) shared.setMembership(`${i}`, "join");
    expect(answers(a)).toEqual([false, false]);
  });

  it("depends on the current keys of an invited person whose cached profile has none", async () => {
    const { shared, parties } = await meet(false, "aa", "bb");
    const d = await shared.join("dd");
    shared.setMembership("dd", "invite");
    const writer = await shared.join("aa", { service: parties[0].hcrypto.service });
    const { getUsersInfo } = writer.hcrypto.helpers!;
    const stored = { id: "dd", keys: [], source: { id: 3, k: "" } };
    let isUnresponsive = true;
    writer.hcrypto.helpers!.getUsersInfo = async (ids, options) => {
      if (options.forceUpdate && isUnresponsive) throw new Error("no server answers");
      const users = await getUsersInfo(ids, options);
      return options.forceUpdate ? users : users.map((user) => (user.id === "dd" ? stored : user));
    };
    writer.hcrypto.rooms.clear();
    const room = await writer.hcrypto.addRoom({ roomId: writer.room.roomId });
    expect(room.canBeEncrypt()).toBe(false);
    isUnresponsive = false;
    vi.setSystemTime(Date.now() + 6000);
    await room.prepare();
    await expect.poll(() => room.canBeEncrypt()).toBe(true);
    expect(await say({ ...writer, room }, "welcome", d)).toEqual(["welcome"]);
  });

  it("is false while a member has published invalid keys, and names the member", async () => {
    const { shared, parties } = await meet(false, "aa", "bb", "cc");
    const [{ room }] = parties;
    const { keys, ...mallory } = shared.profiles.get("cc")!;
    shared.profiles.set("cc", { ...mallory, keys: keys.with(3, `02${"f".repeat(64)}`) });
    await room.prepare(true);
    await expect(room.encryptEvent("hi")).rejects.toThrow("no keys: cc");
    for (const isReloaded of [false, true]) {
      if (isReloaded) await room.prepare(true);
      expect([room.canBeEncrypt(), room.withoutKeys()]).toEqual([false, ["cc"]]);
    }
  });

  it("is false for a public room and for an unknown one", async () => {
    const { shared, parties } = await meet(false, "aa", "bb");
    shared.setState("m.room.join_rules", "", "aa", { join_rule: "public" });
    expect(answers(parties[0])).toEqual([false, false]);
    shared.setState("m.room.join_rules", "", "aa", { join_rule: "invite" });
    parties[0].hcrypto.service.getRoom = () => null;
    expect(answers(parties[0])).toEqual([false, true]);
  });

  it("ignores non-members that a message names, and requests the keys of a few of them only", async () => {
    const { shared, parties } = await meet(true, "aa", "bb");
    const [a, b] = parties;
    shared.profiles.set("ee", { ...shared.profiles.get("aa")!, id: "ee" });
    const content = await a.room.encryptEvent("hi");
    const entries = JSON.parse(base64Text.decode(content.body));
    const crowd = Array.from({ length: 300 }, (_, i) => [`${1000 + i}`, entries.bb]);
    const body = base64Text.encode(JSON.stringify({ ...entries, ee: entries.bb, ...Object.fromEntries(crowd) }));
    await expect(b.room.decryptEvent(eventOf("aa", { ...content, body }))).rejects.toThrow("emptykey");
    expect(shared.profileRequests.flat().length).toBeLessThan(60); // a request for hundreds would delay all others
    expect(Object.keys(JSON.parse(base64Text.decode((await b.room.encryptEvent("hi")).body)))).toEqual(["aa"]);
    const stranger = { ...eventOf("aa", content), sender: "@aa:elsewhere" };
    await expect(b.room.decryptEvent(stranger)).rejects.toThrow("emptykey");
  });

  it("keeps known keys when a load fails", async () => {
    const { parties } = await meet(true, "aa", "bb");
    parties[0].hcrypto.helpers!.getUsersInfo = () => Promise.reject(new Error("offline"));
    await parties[0].room.prepare(true);
    expect(answers(parties[0])).toEqual([true, true]);
  });
});

it.each([true, false])("estimates the encrypted size of a text (one-to-one: %s)", async (isDirect) => {
  const { parties } = await meet(isDirect, "a".repeat(68), "b".repeat(68));
  for (const bytes of [1, 17, 30_000]) {
    const { body } = await parties[0].room.encryptEvent("x".repeat(bytes));
    const estimate = encryptedSize(bytes, !isDirect);
    expect(estimate).toBeGreaterThanOrEqual(body.length);
    expect(estimate).toBeLessThan(body.length + 200);
  }
});

describe("files", () => {
  const keyText = Array.from({ length: 24 }, (_, i) => i * 1_000_003).join();

  it("match a ciphertext that was computed independently", async () => {
    const data = await encryptBytes(utf8ToBytes("Group text, Привет") as Uint8Array<ArrayBuffer>, keyText);
    expect(bytesToHex(new Uint8Array(data))).toBe("a183a07c1b238d8c6b529fbfb239be00fd5e391794957ecf44a9dcde9453842b");
  });

  it.each([true, false])("are sent with their key (one-to-one: %s)", async (isDirect) => {
    const { parties } = await meet(isDirect, "aa", "bb", ...(isDirect ? [] : ["cc"]));
    parties[0].hcrypto.setBlock({ height: 77 });
    const { file, secrets } = await parties[0].room.encryptFile(new Blob(["picture"]));
    expect([file.name, file.type]).toEqual(["encrypted", "application/octet-stream"]);
    expect(secrets).toMatchObject({ block: isDirect ? 77 : 10, v: 2 });
    for (const { room } of parties) {
      const key = await room.decryptKey({ sender: "aa", content: { info: { secrets }, pbody: { secrets } } });
      expect(key.split(",")).toHaveLength(24);
      const decrypted = await room.decryptFile(new File([file], "x", { type: "encrypted/image/png" }), key);
      expect([await decrypted.text(), decrypted.name, decrypted.type]).toEqual(["picture", "decrypted", "image/png"]);
      expect((await room.decryptFile(file, key, "text/plain")).type).toBe("text/plain");
    }
  });
});

describe("decrypted texts", () => {
  it("are cached by event until they are deleted", async () => {
    const { parties } = await meet(true, "aa", "bb");
    const [a, b] = parties;
    await b.hcrypto.prepare("address");
    const message = eventOf("aa", await a.room.encryptEvent("first"));
    const edit = eventOf("aa", await a.room.encryptEvent("second"));
    edit.content["m.relates_to"] = { rel_type: "m.replace", event_id: message.event_id };
    edit.content.edited = message.event_id; // must not give the edit the cache entry of its message
    const other = eventOf("aa", await a.room.encryptEvent("third"));
    const read = () =>
      Promise.all([message, edit, other].map((event) => b.room.decryptEvent(event).then(({ body }) => body, String)));
    expect(await read()).toEqual(["first", "second", "third"]);

    b.hcrypto.privateKeys = b.hcrypto.privateKeys.toReversed(); // nothing can be decrypted again
    b.hcrypto.setBlock({ height: 9 });
    for (const event of [message, edit, other]) event.content.block = 8;
    expect(await read()).toEqual(["first", "second", "third"]);
    await b.hcrypto.forgetTexts("!room:server", message.event_id);
    const broken = expect.stringContaining("AES-SIV");
    expect(await read()).toEqual([broken, broken, "third"]);
    await Dexie.delete("events:address");
    await expect.poll(() => read()).toEqual([broken, broken, broken]);
    expect(await indexedDB.databases()).toEqual([]);
  });
});
