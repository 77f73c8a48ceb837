/** One account in two tabs and on two devices. */
import type { CDPSession } from "playwright";
import { beforeEach, expect, test } from "vitest";
import { startDevnet, type Devnet } from "../../devnet/main";
import { useChromium } from "../chromium";
import {
  act,
  directRoom,
  messageOf,
  messagesOf,
  newPerson,
  countNotifications,
  openChat,
  signIn,
  waitFor,
  whenConnected,
  type Person,
} from "./person";
import { expectConversation } from "./expectConversation";

useChromium();

let net: Devnet;
let anna: Person;
let ben: Person;
let roomId: string;

beforeEach(async () => {
  net = await startDevnet();
  [anna, ben] = await Promise.all([newPerson(net, "Anna"), newPerson(net, "Ben")]);
  roomId = await directRoom(anna, ben);
  await directRoom(ben, anna);
  return net.close;
});

test("shows edits, reactions, deletions and votes made while the page was closed", async () => {
  for (const text of ["one", "two", "three"]) await act(ben, "sendText", roomId, text);
  await act(ben, "sendPoll", roomId, "Four?", ["Yes", "No"]);
  await messageOf(anna, roomId, "Four?");
  await anna.page.close();

  await act(ben, "editText", await messageOf(ben, roomId, "one"), "ONE");
  await act(ben, "react", await messageOf(ben, roomId, "two"), "👍");
  await act(ben, "removeMessages", [await messageOf(ben, roomId, "three")], true);
  await act(ben, "vote", await messageOf(ben, roomId, "Four?"), "opt-1");
  await waitFor(async () =>
    expect(await ben.page.evaluate(() => engine.chat.getDbKit().db.pendingOps.count())).toBe(0),
  );

  anna.page = await openChat(anna.profile);
  await act(anna, "open", roomId);
  const expected = ["Ben: ONE [edited]", "Ben: two [👍 Ben]", "Ben: - []", "Ben: Four? [Yes , No Ben]"];
  await expectConversation([anna, ben], roomId, expected);
});

test("actions in the last moment before the only tab closes are sent by the next page", async () => {
  await act(ben, "sendText", roomId, "Hello");
  const hello = await messageOf(anna, roomId, "Hello");
  await act(anna, "sendText", roomId, "Hi");
  await act(anna, "sendText", roomId, "Nonsense");
  const [hi, nonsense] = [await messageOf(anna, roomId, "Hi"), await messageOf(anna, roomId, "Nonsense")];
  await anna.page.evaluate(
    (messages) => {
      void engine.editText(messages[1], "Hi Ben");
      void engine.react(messages[0], "👍");
      void engine.removeMessages([messages[2]], true);
      void engine.sendPoll(messages[0].roomId, "Where?", ["Here", "There"]);
      void engine.sendFile(messages[0].roomId, "map.txt", "Turn left");
      setTimeout(() => {
        while (true); // keeps the page from finishing any work
      });
    },
    [hello, hi, nonsense],
  );
  await anna.page.close();
  anna.page = await openChat(anna.profile);
  const expected = ["Ben: Hello [👍 Anna]", "Anna: Hi Ben [edited]", "Anna: - []", "Anna: Where? [Here , There ]"];
  await expectConversation([anna, ben], roomId, [...expected, "Anna: map.txt []"]);
});

test("a new device has the right unread count, also after a change of the name", async () => {
  await anna.page.evaluate(() => engine.service().setDisplayName("Anna's earlier name"));
  await anna.page.close();
  for (const text of ["one", "two"]) await act(ben, "sendText", roomId, text);
  await waitFor(async () =>
    expect(await ben.page.evaluate(() => engine.chat.getDbKit().db.pendingOps.count())).toBe(0),
  );
  const { page } = await signIn(net, anna.secret);
  await page.waitForFunction((key) => localStorage.getItem(key), `dsname_${anna.address}`); // the name has been sent
  await waitFor(async () => expect(await page.evaluate(() => engine.chat.totalUnread)).toBe(2));
  await page.evaluate(() => engine.chat.refreshRoomsNow());
  expect(await page.evaluate(() => engine.chat.totalUnread)).toBe(2);
});

test("two tabs send and receive each message once, also when one closes or their access tokens expire", async () => {
  const second = { ...anna, page: await openChat(anna.profile) };
  const tabs = [anna, second];
  for (const tab of tabs) await act(tab, "open", roomId);
  const texts: string[] = [];
  const send = async (person: Person, text: string) => {
    texts.push(text);
    await act(person, "sendText", roomId, text);
  };
  const expectTexts = async (...people: Person[]) => {
    const seen = async (person: Person) => (await messagesOf(person, roomId)).map(({ content }) => content).sort();
    for (const person of people) await waitFor(async () => expect(await seen(person)).toEqual(texts.toSorted()));
  };
  for (const n of [1, 2, 3]) await Promise.all([...tabs, ben].map((person, i) => send(person, `${i} says ${n}`)));
  await expectTexts(...tabs, ben);

  const userId = (await anna.page.evaluate(() => engine.service().getUserId()))!;
  net.controls.homeserver.expireTokens(userId);
  await Promise.all([...tabs, ben].map((person, i) => send(person, `${i} after signing in again`)));
  await expectTexts(...tabs, ben);

  await send(anna, "last words");
  await anna.page.close();
  await send(second, "alone");
  await expectTexts(second, ben);
});

test("a chat deleted in one tab disappears from both, even if a message arrives meanwhile", async () => {
  const tabs = [anna.page, await openChat(anna.profile)];
  await whenConnected(tabs[1]);
  for (const tab of tabs) await tab.waitForFunction((id) => engine.chat.getRoom(id), roomId);

  await tabs[1].evaluate((id) => engine.chat.setActiveRoom(id), roomId);

  net.controls.homeserver.delay("/leave", 3000);
  const deleting = anna.page.evaluate((id) => engine.chat.deleteChat(id), roomId);
  for (const tab of tabs) await tab.waitForFunction((id) => !engine.chat.getRoom(id), roomId);
  expect(await tabs[1].evaluate(() => engine.chat.activeRoomId)).toBe(null);
  const comesBack = (id: string) =>
    new Promise<boolean>((resolve) => {
      const check = () => {
        if (engine.chat.getRoom(id)) resolve(true);
        if (engine.service().getRoom(id)?.getMyMembership() !== "join") resolve(false);
      };
      setInterval(check, 10);
    });
  const seen = tabs.map((tab) => tab.evaluate(comesBack, roomId));
  await act(ben, "sendText", roomId, "Are you there?");
  expect(await Promise.all([...seen, deleting])).toEqual([false, false, true]);
});

test("messages of an offline tab are sent once by another tab that is online", async () => {
  const second = { ...anna, page: await openChat(anna.profile) };
  await whenConnected(second.page);
  const sessions = new Map<Person, CDPSession>();
  for (const tab of [anna, second]) sessions.set(tab, await anna.profile.newCDPSession(tab.page));
  const setOffline = (tab: Person, offline: boolean) =>
    sessions.get(tab)!.send("Network.emulateNetworkConditions", {
      offline,
      latency: 0,
      downloadThroughput: -1,
      uploadThroughput: -1,
    });
  const texts: string[] = [];
  for (const [i, [offline, online]] of [
    [anna, second],
    [second, anna],
  ].entries()) {
    net.controls.homeserver.delay("/send/", 1000);
    await act(offline, "sendText", roomId, `begun by one ${i}`);
    await setOffline(offline, true);
    await act(online, "sendText", roomId, `written in the other ${i}`);
    await act(offline, "sendText", roomId, `written without a connection ${i}`);
    texts.push(`begun by one ${i}`, `written in the other ${i}`, `written without a connection ${i}`);
    await waitFor(async () => expect((await messagesOf(ben, roomId)).map(({ content }) => content)).toEqual(texts));
    await setOffline(offline, false);
    await whenConnected(offline.page);
  }
});

test("a notification closes when its message is read on another device or deleted", async () => {
  const phone = { ...anna, ...(await signIn(net, anna.secret)) };
  await anna.page.evaluate(() => engine.chat.setActiveRoom(null));
  const notificationCount = await countNotifications(anna);
  await act(ben, "sendText", roomId, "Dinner is ready");
  await expect.poll(notificationCount).toBe(1);
  await messageOf(phone, roomId, "Dinner is ready");
  await phone.page.mouse.wheel(0, 1); // messages count as read only after user input
  await phone.page.evaluate((id) => engine.chat.markRoomAsRead(id), roomId);
  await expect.poll(notificationCount).toBe(0);

  await act(ben, "sendText", roomId, "Don't tell Clara");
  await expect.poll(notificationCount).toBe(1);
  await act(ben, "removeMessages", [await messageOf(ben, roomId, "Don't tell Clara")], true);
  await expect.poll(notificationCount).toBe(0);
});

test("two devices of an account show the same conversation", async () => {
  const phone = { ...anna, ...(await signIn(net, anna.secret)) };
  for (const device of [anna, phone]) await act(device, "open", roomId);
  await act(anna, "sendText", roomId, "from the laptop");
  await act(phone, "sendText", roomId, "from the phone", {
    replyTo: await messageOf(phone, roomId, "from the laptop"),
  });
  await act(ben, "sendText", roomId, "from Ben", { replyTo: await messageOf(ben, roomId, "from the phone") });
  await act(phone, "editText", await messageOf(phone, roomId, "from the laptop"), "from home");
  await act(anna, "removeMessages", [await messageOf(anna, roomId, "from the phone")], true);
  await expectConversation([anna, phone, ben], roomId, [
    "Anna: from home [edited]",
    "Anna: - []",
    "Ben: from Ben [to undefined: ]",
  ]);
});
