/** Slow and broken connections. */
import { expect, test } from "vitest";
import { startDevnet } from "../../devnet/main";
import { useChromium } from "../chromium";
import { act, directRoom, messageOf, messagesOf, newPerson, openChat, waitFor, whenConnected } from "./person";

useChromium();

test("an upload that breaks off is repeated, and doesn't delay messages", async () => {
  const net = await startDevnet();
  try {
    const [anna, ben] = await Promise.all([newPerson(net, "Anna"), newPerson(net, "Ben")]);
    const roomId = await directRoom(anna, ben);
    await directRoom(ben, anna);
    const { homeserver } = net.controls;
    homeserver.throttle("/upload", { bytesPerSecond: 400_000, cutAfter: 800_000 });
    homeserver.throttle("/upload", { bytesPerSecond: 400_000 });
    const words = "Turn left. ".repeat(100_000);
    const text = "It is on its way";
    await anna.profile.route("**/upload*", async (route) => {
      await messageOf(ben, roomId, text);
      await route.continue();
    });
    await act(anna, "sendFile", roomId, "map.txt", words);
    await act(anna, "sendText", roomId, text);

    const map = await messageOf(ben, roomId, "map.txt");
    homeserver.throttle("/download", { bytesPerSecond: 2_000_000 });
    expect((await act(ben, "readFile", map)).text).toBe(words);
    expect((await messagesOf(ben, roomId)).map(({ content }) => content)).toEqual([text, "map.txt"]);
  } finally {
    await net.close();
  }
});

test("sends stored messages although the next page first fails to load the chat's code", async () => {
  const net = await startDevnet();
  try {
    const [anna, ben] = await Promise.all([newPerson(net, "Anna"), newPerson(net, "Ben")]);
    const roomId = await directRoom(anna, ben);
    await directRoom(ben, anna);
    await ben.profile.setOffline(true);
    await act(ben, "sendText", roomId, "On my way");
    await ben.page.close();
    await ben.profile.setOffline(false);
    await ben.profile.route("**/library*", (route) => route.abort(), { times: 1 });
    await openChat(ben.profile);
    await messageOf(anna, roomId, "On my way");
  } finally {
    await net.close();
  }
});

test("a group is created once although the response to the first request was lost", async () => {
  const net = await startDevnet();
  try {
    const { page } = await newPerson(net, "Anna");
    net.controls.homeserver.dropAnswer("/createRoom");
    const made = await page.evaluate(async () => {
      const group = { name: "Garden", people: [], idempotencyKey: "1" };
      return await engine.chat.createGroup(group).catch(() => engine.chat.createGroup({ ...group, isRetry: true }));
    });
    const joined = () => page.evaluate(async () => (await engine.service().client!.getJoinedRooms()).joined_rooms);
    await waitFor(async () => expect(await joined()).toEqual([made]));
  } finally {
    await net.close();
  }
});

test("syncs of two accounts in one browser don't block each other", async () => {
  const net = await startDevnet();
  try {
    const [anna, guest, eva] = await Promise.all(["Anna", "Ben", "Eva"].map((name) => newPerson(net, name)));
    const page = await openChat(anna.profile);
    await page.evaluate((phrase) => engine.auth.addAccount(phrase), guest.secret);
    await whenConnected(page);
    const ben = { ...guest, page };
    const roomId = await directRoom(anna, ben);
    await directRoom(ben, anna);
    for (const one of [anna, ben]) {
      const evasRoom = await directRoom(eva, one);
      await directRoom(one, eva);
      await act(anna, "sendText", roomId, `Before ${one.name}`);
      await messageOf(ben, roomId, `Before ${one.name}`); // now both have the same sync token
      await act(eva, "sendText", evasRoom, "Hello");
      const begun = Date.now();
      await messageOf(one, evasRoom, "Hello");
      expect(Date.now() - begun).toBeLessThan(10_000);
    }
  } finally {
    await net.close();
  }
});
