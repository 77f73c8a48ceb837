/** Push notifications on a phone. */
import type { Page } from "playwright";
import { expect, inject, test } from "vitest";
import { hexEncodeName } from "#entities/platform/hexName";
import { openPage, useChromium } from "./chromium";
import { newAccount, newGroups, readSettings, signIn, signInElsewhere } from "./people";
import { phoneShell, voidMethods } from "./shells";
import { button, composer, enterKey, messageWith } from "./steps";
import type { DevnetAccount } from "../devnet/accounts";

useChromium();

type Person = DevnetAccount & { phrase: string };

const plugins = {
  PushData: {
    ...voidMethods("cacheRoomNames cacheSenderNames cancelNotification replaceNotificationContent"),
    getPendingIntent: {},
    isFcmAvailable: { available: true },
  },
  PushNotifications: {
    ...voidMethods("register unregister removeAllDeliveredNotifications"),
    checkPermissions: { receive: "prompt" },
    requestPermissions: { receive: "granted" },
  },
  NativeCall: voidMethods("reportIncomingCall reportCallEnded"),
  LocalNotifications: { requestPermissions: { display: "granted" }, createChannel: null },
};

const rooms = (page: Page) => page.getByRole("list", { name: "Chats" }).getByRole("listitem");
const room = (page: Page, name: string) => rooms(page).filter({ hasText: name });

/** The options of all calls of a plugin's method. */
const callsOf = (page: Page, plugin: string, name: string) =>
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

/** Waits until the home server has the push key. */
const waitForPushKey = (page: Page, key: string) =>
  page.waitForResponse(
    (response) => response.url().endsWith("/pushers/set") && response.request().postDataJSON().pushkey === key,
  );

async function registerKey(page: Page, key: string): Promise<void> {
  await expect.poll(() => callsOf(page, "PushNotifications", "register")).toHaveLength(1);
  await Promise.all([waitForPushKey(page, key), emit(page, "PushNotifications", "registration", { value: key })]);
}

/** Signs in on a phone with this push key. */
async function signInOnPhone(person: Person, key: string): Promise<Page> {
  // a service worker's requests can't be intercepted
  const page = await signIn(person, { prepare: phoneShell(plugins), serviceWorkers: "block" });
  await registerKey(page, key);
  return page;
}

/** Creates a group in which the writer has no page, and opens it on the reader's phone. */
async function newChat(name: string, writer: Person, reader: Person, phone: Page) {
  const settings = await readSettings();
  const [roomId] = await newGroups(settings, [name], writer, reader);
  await room(phone, name).click();
  await button(phone, "Accept").click();
  await composer(phone).waitFor();
  const call = await signInElsewhere(settings, writer);
  let count = 0;
  const sendText = (body: string, msgtype = "m.text") =>
    call("PUT", `rooms/${roomId}/send/m.room.message/${++count}`, { msgtype, body });
  return { roomId, sendText };
}

const nextPush = async (key: string) => {
  const pushes: Record<string, string>[] = [];
  const fetchPushes = async () => {
    pushes.push(...(await takePushes(key)));
    return pushes.length;
  };
  await expect.poll(fetchPushes).toBe(1);
  return pushes[0];
};

test("a message is shown once, before or after its push, and a tap opens its chat, also while offline", async () => {
  const [ann, ben] = await Promise.all([newAccount("Ann"), newAccount("Ben")]);
  await signIn(ann);
  const phone = await signInOnPhone(ben, "bens");
  const { roomId, sendText } = await newChat("Lake house", ann, ben, phone);
  await newChat("Garden", ann, ben, phone);
  const row = room(phone, "Lake house");
  const unread = (count: number) => phone.getByRole("listitem", { name: `Lake house, ${count} unread` });

  let syncs = Promise.resolve();
  await phone.route("**/sync?*", async (route) => {
    const response = await route.fetch({ timeout: 0 }).catch(() => undefined); // the page has closed
    await syncs;
    if (response) await route.fulfill({ response });
  });
  await sendText("Dinner at eight");
  await unread(1).getByText("Dinner at eight").waitFor();
  await emit(phone, "PushData", "pushReceived", await nextPush("bens"));

  let release = () => {};
  syncs = new Promise((resolve) => (release = resolve));
  await sendText(JSON.stringify({ name: "menu.pdf", url: "mxc://x/y", secrets: { keys: "secret" } }), "m.file");
  await emit(phone, "PushData", "pushReceived", await nextPush("bens"));
  await unread(2).getByText("📎 File New message").waitFor();
  await expect
    .poll(() => callsOf(phone, "PushData", "replaceNotificationContent"))
    .toMatchObject([
      { roomId, title: "Ann", body: "Dinner at eight" },
      { roomId, title: "Ann", body: "📎 menu.pdf" },
    ]);
  release();
  await unread(2).getByText("menu.pdf").waitFor();

  await phone.route(`${(await readSettings()).matrixHost}/**`, (route) => route.abort());
  await phone.addInitScript((roomId) => void (shell.answers.PushData.getPendingIntent = { roomId }), roomId);
  await phone.reload();
  await messageWith(phone, "Dinner at eight").waitFor();
  const isOpen = () => row.getAttribute("aria-current");
  await room(phone, "Garden").click();
  await expect.poll(isOpen).not.toBe("true");
  await emit(phone, "PushData", "pushOpenRoom", { roomId });
  await expect.poll(isOpen).toBe("true");
  await messageWith(phone, "Dinner at eight").waitFor();
});

test("a pushed call rings once, with the caller's name, also in a new chat, and not for another account", async () => {
  const [gina, hugo, ivy] = await Promise.all(["Gina", "Hugo", "Ivy"].map((name) => newAccount(name)));
  await signIn(gina);
  const phone = await signInOnPhone(hugo, "hugos");
  const { roomId, sendText } = await newChat("Lake house", gina, hugo, phone);
  await sendText("May I ring?");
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
  const call = await signInElsewhere(settings, hugo);
  await call("POST", `join/${newRoom}`, {});
  const rooms = { one: roomId, new: newRoom, other: "!other:account" };
  for (const [call_id, room_id] of [["one", roomId], ...Object.entries(rooms)])
    await emit(phone, "PushData", "pushReceived", { ...push, call_id, room_id });
  await expect.poll(() => callsOf(phone, "NativeCall", "reportCallEnded")).toEqual([{ callId: "other" }]);
  expect(await callsOf(phone, "NativeCall", "reportIncomingCall")).toEqual(
    Object.entries(rooms).map(([callId, roomId]) => ({ callId, callerName: "Gina", roomId, hasVideo: false })),
  );

  // the phone waits a second for a name, which is too short on a busy machine
  await phone.evaluate(() => {
    const start = window.setTimeout;
    window.setTimeout = ((work: () => void, ms = 0) => start(work, ms === 1000 ? 60_000 : ms)) as typeof start;
  });
  const stranger = `@${hexEncodeName(ivy.address)}:${settings.matrixServerName}`;
  await emit(phone, "PushData", "pushReceived", { ...push, call_id: "two", sender: stranger });
  const last = async () => (await callsOf(phone, "NativeCall", "reportIncomingCall")).at(-1);
  await expect.poll(last).toMatchObject({ callId: "two", callerName: "Ivy" });
});

test("every phone of a user gets pushes until it signs out, and then has no data left", async () => {
  const [cleo, dan, eve] = await Promise.all(["Cleo", "Dan", "Eve"].map((name) => newAccount(name)));
  await signIn(cleo);
  const phone = await signInOnPhone(dan, "first");
  const { roomId, sendText } = await newChat("Lake house", cleo, dan, phone);
  const iPhone = { ...plugins, IOSVoIPPush: { getToken: { token: "for calls" } } };
  const other = await openPage("#/login", { prepare: phoneShell(iPhone, "ios") });
  const forCalls = waitForPushKey(other, "for calls");
  await enterKey(other, dan.phrase);
  await registerKey(other, "second");
  await forCalls;
  await sendText("Hello");
  await Promise.all(["first", "second", "for calls"].map(nextPush));

  await button(phone, /^Settings/).click();
  await button(phone, "Logout").click();
  await phone.getByRole("dialog").getByRole("button", { name: "Logout" }).click();
  await expect.poll(() => callsOf(phone, "PushNotifications", "unregister")).toHaveLength(1);
  expect(await callsOf(phone, "PushNotifications", "removeAllDeliveredNotifications")).toHaveLength(1);
  expect((await callsOf(phone, "PushData", "cacheRoomNames")).at(-1)).toEqual({ rooms: {} });
  expect((await callsOf(phone, "PushData", "cacheSenderNames")).at(-1)).toEqual({ senders: {} });

  // a notification that is left from the previous account must not open its chat
  await phone.getByRole("link", { name: "Get started" }).click();
  await enterKey(phone, eve.phrase);
  await phone.getByText("No conversations yet").waitFor();
  await emit(phone, "PushData", "pushOpenRoom", { roomId });
  await sendText("Still there?");
  await nextPush("second");
  expect(await takePushes("first")).toEqual([]);
  expect(await composer(phone).count()).toBe(0);
});

test("works in an older shell without push notifications", async () => {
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
