/** Notices on a phone: what comes for an account, and what stays behind when it is left. */
import type { Page } from "playwright";
import { expect, inject, test } from "vitest";
import { hexEncodeName } from "#entities/platform/hexName";
import { openPage, useChromium } from "./chromium";
import { newAccount, newGroups, readSettings, signIn, signInElsewhere } from "./people";
import { phoneShell } from "./shells";
import { button, composer, enterKey, said } from "./steps";
import type { DevnetAccount } from "../devnet/accounts";

useChromium();

type Person = DevnetAccount & { phrase: string };

const silent = (names: string) => Object.fromEntries(names.split(" ").map((name) => [name, null]));

const plugins = {
  PushData: {
    ...silent("cacheRoomNames cacheSenderNames cancelNotification replaceNotificationContent"),
    getPendingIntent: {},
    isFcmAvailable: { available: true },
  },
  PushNotifications: {
    ...silent("register unregister removeAllDeliveredNotifications"),
    checkPermissions: { receive: "prompt" },
    requestPermissions: { receive: "granted" },
  },
  NativeCall: silent("reportIncomingCall reportCallEnded"),
  LocalNotifications: { requestPermissions: { display: "granted" }, createChannel: null },
};

const rooms = (page: Page) => page.getByRole("list", { name: "Chats" }).getByRole("listitem");
const room = (page: Page, name: string) => rooms(page).filter({ hasText: name });

/** The calls of a plugin's method, by what they were given. */
const told = (page: Page, plugin: string, name: string) =>
  page.evaluate(
    ([plugin, name]) =>
      shell.calls.filter((call) => call.plugin === plugin && call.name === name).map(({ options }) => options),
    [plugin, name],
  );

const emit = (page: Page, plugin: string, event: string, data: unknown) =>
  page.evaluate(([plugin, event, data]) => shell.emit(plugin as string, event as string, data), [plugin, event, data]);

const takePushes = async (key: string): Promise<Record<string, string>[]> => {
  const url = new URL("devnet/homeserver/takePushes", inject("page"));
  return (await fetch(url, { method: "POST", body: JSON.stringify([key]) })).json();
};

/** The home server has been told of a key. */
const registered = (page: Page, key: string) =>
  page.waitForResponse(
    (response) => response.url().endsWith("/pushers/set") && response.request().postDataJSON().pushkey === key,
  );

async function takeKey(page: Page, key: string): Promise<void> {
  await expect.poll(() => told(page, "PushNotifications", "register")).toHaveLength(1);
  await Promise.all([registered(page, key), emit(page, "PushNotifications", "registration", { value: key })]);
}

/** Signs in on a phone whose maker gives it that key. */
async function onPhone(person: Person, key: string): Promise<Page> {
  // by a service worker, requests would go past the test
  const page = await signIn(person, { prepare: phoneShell(plugins), serviceWorkers: "block" });
  await takeKey(page, key);
  return page;
}

/** A group of somebody who is not here, with the phones' owner in it. */
async function newChat(name: string, writer: Person, reader: Person, phone: Page) {
  const settings = await readSettings();
  const [roomId] = await newGroups(settings, [name], writer, reader);
  await room(phone, name).click();
  await button(phone, "Accept").click();
  await composer(phone).waitFor();
  const call = await signInElsewhere(settings, writer);
  let count = 0;
  const say = (body: string, msgtype = "m.text") =>
    call("PUT", `rooms/${roomId}/send/m.room.message/${++count}`, { msgtype, body });
  return { roomId, say };
}

const nextPush = async (key: string) => {
  const pushes: Record<string, string>[] = [];
  await expect.poll(async () => pushes.push(...(await takePushes(key)))).toBe(1);
  return pushes[0];
};

test("a message shows once, before or after its push, and a tap opens its chat, without network too", async () => {
  const [ann, ben] = await Promise.all([newAccount("Ann"), newAccount("Ben")]);
  await signIn(ann);
  const phone = await onPhone(ben, "bens");
  const { roomId, say } = await newChat("Lake house", ann, ben, phone);
  await newChat("Garden", ann, ben, phone);
  const row = room(phone, "Lake house");
  const unread = (count: number) => phone.getByRole("listitem", { name: `Lake house, ${count} unread` });

  let syncs = Promise.resolve();
  await phone.route("**/sync?*", async (route) => {
    const response = await route.fetch({ timeout: 0 }).catch(() => undefined); // the page has closed
    await syncs;
    if (response) await route.fulfill({ response });
  });
  await say("Dinner at eight");
  await unread(1).getByText("Dinner at eight").waitFor();
  await emit(phone, "PushData", "pushReceived", await nextPush("bens"));

  let release = () => {};
  syncs = new Promise((resolve) => (release = resolve));
  await say(JSON.stringify({ name: "menu.pdf", url: "mxc://x/y", secrets: { keys: "secret" } }), "m.file");
  await emit(phone, "PushData", "pushReceived", await nextPush("bens"));
  await unread(2).getByText("📎 File New message").waitFor();
  await expect
    .poll(() => told(phone, "PushData", "replaceNotificationContent"))
    .toMatchObject([
      { roomId, title: "Ann", body: "Dinner at eight" },
      { roomId, title: "Ann", body: "📎 menu.pdf" },
    ]);
  release();
  await unread(2).getByText("menu.pdf").waitFor();

  await phone.route(`${(await readSettings()).matrixHost}/**`, (route) => route.abort());
  await phone.addInitScript((roomId) => void (shell.answers.PushData.getPendingIntent = { roomId }), roomId);
  await phone.reload();
  await said(phone, "Dinner at eight").waitFor();
  const isOpen = () => row.getAttribute("aria-current");
  await room(phone, "Garden").click();
  await expect.poll(isOpen).not.toBe("true");
  await emit(phone, "PushData", "pushOpenRoom", { roomId });
  await expect.poll(isOpen).toBe("true");
  await said(phone, "Dinner at eight").waitFor();
});

test("a call rings once, with a stranger's name and in a chat that has just begun too, and not on for who is not signed in", async () => {
  const [gina, hugo, ivy] = await Promise.all(["Gina", "Hugo", "Ivy"].map((name) => newAccount(name)));
  await signIn(gina);
  const phone = await onPhone(hugo, "hugos");
  const { roomId, say } = await newChat("Lake house", gina, hugo, phone);
  await say("May I ring?");
  const { sender } = await nextPush("hugos");
  const push = {
    msg_type: "m.call.invite",
    room_id: roomId,
    call_id: "one",
    sender,
    sender_display_name: "Hugo's wife",
  };
  await phone.route("**/sync?*", () => {}); // the phone sleeps
  const settings = await readSettings();
  const [newRoom] = await newGroups(settings, ["Boat"], gina, hugo);
  await (
    await signInElsewhere(settings, hugo)
  )("POST", `join/${newRoom}`, {});
  const rooms = { one: roomId, new: newRoom, other: "!other:account" };
  for (const [call_id, room_id] of [["one", roomId], ...Object.entries(rooms)])
    await emit(phone, "PushData", "pushReceived", { ...push, call_id, room_id });
  await expect.poll(() => told(phone, "NativeCall", "reportCallEnded")).toEqual([{ callId: "other" }]);
  expect(await told(phone, "NativeCall", "reportIncomingCall")).toEqual(
    Object.entries(rooms).map(([callId, roomId]) => ({ callId, callerName: "Gina", roomId, hasVideo: false })),
  );

  // a busy machine may need more than the second that the phone waits for a name
  await phone.evaluate(() => {
    const start = window.setTimeout;
    window.setTimeout = ((work: () => void, ms = 0) => start(work, ms === 1000 ? 60_000 : ms)) as typeof start;
  });
  const stranger = `@${hexEncodeName(ivy.address)}:${settings.matrixServerName}`;
  await emit(phone, "PushData", "pushReceived", { ...push, call_id: "two", sender: stranger });
  const last = async () => (await told(phone, "NativeCall", "reportIncomingCall")).at(-1);
  await expect.poll(last).toMatchObject({ callId: "two", callerName: "Ivy" });
});

test("every phone of a person is told until it signs out, and then keeps nothing", async () => {
  const [cleo, dan, eve] = await Promise.all(["Cleo", "Dan", "Eve"].map((name) => newAccount(name)));
  await signIn(cleo);
  const phone = await onPhone(dan, "first");
  const { roomId, say } = await newChat("Lake house", cleo, dan, phone);
  const iPhone = { ...plugins, IOSVoIPPush: { getToken: { token: "for calls" } } };
  const other = await openPage("#/login", { prepare: phoneShell(iPhone, "ios") });
  const forCalls = registered(other, "for calls");
  await enterKey(other, dan.phrase);
  await takeKey(other, "second");
  await forCalls;
  await say("Hello");
  await Promise.all(["first", "second", "for calls"].map(nextPush));

  await button(phone, /^Settings/).click();
  await button(phone, "Logout").click();
  await phone.getByRole("dialog").getByRole("button", { name: "Logout" }).click();
  await expect.poll(() => told(phone, "PushNotifications", "unregister")).toHaveLength(1);
  expect(await told(phone, "PushNotifications", "removeAllDeliveredNotifications")).toHaveLength(1);
  expect((await told(phone, "PushData", "cacheRoomNames")).at(-1)).toEqual({ rooms: {} });
  expect((await told(phone, "PushData", "cacheSenderNames")).at(-1)).toEqual({ senders: {} });

  // the next person on this phone has no part in what still lies there
  await phone.getByRole("link", { name: "Get started" }).click();
  await enterKey(phone, eve.phrase);
  await phone.getByText("No conversations yet").waitFor();
  await emit(phone, "PushData", "pushOpenRoom", { roomId });
  await say("Still there?");
  await nextPush("second");
  expect(await takePushes("first")).toEqual([]);
  expect(await composer(phone).count()).toBe(0);
});

test("an older shell without notices runs as well", async () => {
  const errors: string[] = [];
  const page = await signIn(await newAccount("Finn"), {
    prepare: async (page) => {
      page.on("pageerror", (error) => errors.push(error.message));
      await phoneShell()(page);
    },
  });
  await button(page, /Connected/).waitFor();
  expect(errors).toEqual([]);
});
