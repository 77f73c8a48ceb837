/** Calls between two users with fake cameras and microphones. The tests check the sound and picture that arrive. */
import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright";
import { beforeEach, expect, test } from "vitest";
import { newPhrase } from "../../devnet/accounts";
import { startDevnet, type Devnet } from "../../devnet/main";
import { fakeDevices } from "../../tools/browser.js";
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
  whenConnected,
  type Person,
} from "./person";

useChromium({ args: [...fakeDevices, "--allow-loopback-in-peer-connection"] });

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

type Operation = "answerCall" | "rejectCall" | "hangup" | "toggleMute" | "toggleCamera" | "toggleScreenShare";
const press = ({ page }: { page: Page }, operation: Operation) =>
  page.evaluate((name) => void engine.phone[name](), operation);
const call = ({ page }: Person, type: "voice" | "video" = "voice") =>
  page.evaluate(([room, kind]) => void engine.phone.startCall(room, kind), [roomId, type] as const);

const statusOf = ({ page }: { page: Page }) => page.evaluate(() => engine.call.activeCall?.status);
const reaches = (person: { page: Page }, status: string | undefined) =>
  expect.poll(() => statusOf(person)).toBe(status);
/** The status "ended" lasts only a moment. */
const ends = (person: { page: Page }) => expect.poll(() => statusOf(person)).toBeOneOf(["ended", undefined]);
const loudness = ({ page }: Person) => page.evaluate(() => engine.loudness());
const brightness = ({ page }: Person) => page.evaluate(() => engine.brightness());
const captures = ({ page }: Person) => page.evaluate(() => engine.captures());
const toastOf = ({ page }: Person) => page.evaluate(() => engine.toast.message.value);

async function connect(type?: "voice" | "video"): Promise<void> {
  await call(anna, type);
  await reaches(ben, "incoming");
  await press(ben, "answerCall");
  await Promise.all([anna, ben].map((person) => reaches(person, "connected")));
}

/** Expects one message about the call at each user, and no running microphone. */
async function expectRecord(expected: object): Promise<void> {
  for (const person of [anna, ben]) {
    await expect
      .poll(async () => (await messagesOf(person, roomId)).filter(({ callInfo }) => callInfo))
      .toMatchObject([{ senderId: anna.address, callInfo: expected }]);
    await expect.poll(async () => (await captures(person)).running).toBe(0);
  }
}

test("sound and picture arrive until microphone or camera are turned off, also after a change of the device", async () => {
  await connect("video");
  for (const person of [anna, ben]) {
    await expect.poll(() => loudness(person)).toBeGreaterThan(0.05);
    await expect.poll(() => brightness(person)).toBeGreaterThan(20);
    expect(await captures(person)).toMatchObject({ asked: 1 });
  }
  await press(ben, "toggleMute");
  await expect.poll(() => loudness(anna)).toBeLessThan(0.01);
  await press(ben, "toggleCamera");
  await expect.poll(() => brightness(anna)).toBeLessThan(5);
  await expect.poll(() => anna.page.evaluate(() => engine.call.remoteVideoMuted)).toBe(true);
  await ben.page.evaluate(async () => {
    const devices = await navigator.mediaDevices.enumerateDevices();
    const last = (kind: string) => devices.findLast((device) => device.kind === kind)!.deviceId;
    await engine.phone.setAudioDevice(last("audioinput"));
    await engine.phone.setVideoDevice(last("videoinput"));
  });
  expect(await loudness(anna)).toBeLessThan(0.01);
  expect(await brightness(anna)).toBeLessThan(5);

  await press(ben, "toggleCamera");
  await expect.poll(() => brightness(anna)).toBeGreaterThan(20);
  expect(await loudness(anna)).toBeLessThan(0.01);

  await press(ben, "hangup"); // the called user can end the call, too
  await ends(anna);
  expect(await toastOf(anna)).toBe("Call ended");
  await expectRecord({ callType: "video", missed: false });
});

test("both users can share their screens at the same time", async () => {
  await connect("video");
  for (const { page } of [anna, ben])
    await page.evaluate(() => {
      const { mediaDevices } = navigator;
      mediaDevices.getDisplayMedia = () => mediaDevices.getUserMedia({ video: true });
    });
  await Promise.all([anna, ben].map((person) => press(person, "toggleScreenShare")));
  for (const { page } of [anna, ben]) await page.waitForFunction(() => engine.call.remoteScreenSharing);
  for (const person of [anna, ben]) await expect.poll(() => brightness(person)).toBeGreaterThan(20);
});

test("a call can be declined, or ended by the caller before it is accepted", async () => {
  const notificationCount = await countNotifications(ben);
  const rings = async () => {
    await reaches(ben, "incoming");
    await expect.poll(notificationCount).toBe(1);
  };

  await call(anna);
  await rings();
  await ben.page.mouse.wheel(0, 1); // messages count as read only after user input
  await ben.page.evaluate((id) => engine.chat.markRoomAsRead(id), roomId);
  await sleep(1000);
  expect(await notificationCount()).toBe(1); // the call's stays when messages are read
  await press(ben, "rejectCall");
  await ends(anna);
  expect(await toastOf(anna)).toBe("Call declined");
  expect(await notificationCount()).toBe(0);

  await call(anna);
  await rings();
  await ben.page.evaluate(() => engine.phone.answerCall().then(engine.phone.hangup)); // accepted by mistake
  await ends(anna);
  expect(await notificationCount()).toBe(0);

  await call(anna);
  await rings();
  await press(anna, "hangup");
  await ends(ben);
  expect(await notificationCount()).toBe(0);
  await expectRecord({ callType: "voice", missed: true });
});

test("a page opened during an incoming call rings for that one, and not for an earlier call", async () => {
  await call(anna);
  await reaches(ben, "incoming");
  await ben.page.evaluate(() => engine.service().client!.store.save(true));
  await ben.page.close();
  await press(anna, "hangup");
  await reaches(anna, undefined);
  await call(anna);
  await anna.page.waitForFunction(() => engine.call.matrixCall?.state === "invite_sent");
  for (const text of ["Are", "you", "there", "at", "all?"]) await act(anna, "sendText", roomId, text);
  await messageOf(anna, roomId, "all?");

  await ben.profile.route(/\/sync\?/, (route) => sleep(1000).then(() => route.continue()));
  ben.page = await openChat(ben.profile);
  const callIdOf = ({ page }: Person) => page.evaluate(() => engine.call.activeCall?.callId);
  await ben.page.waitForFunction(() => engine.call.activeCall);
  expect(await callIdOf(ben)).toBe(await callIdOf(anna));
});

test("an unanswered call ends after half a minute", async () => {
  for (const { page } of [anna, ben]) await page.clock.install();
  await call(anna);
  await reaches(ben, "incoming");
  await ben.page.clock.fastForward(30_000);
  await reaches(ben, undefined);
  expect(await statusOf(anna)).toBe("connecting"); // another device may answer
  await anna.page.clock.fastForward(30_000);
  await expect.poll(() => toastOf(anna)).toBe("No answer");
  await expectRecord({ callType: "voice", missed: true });
});

test("a call can be started before the first sync", async () => {
  const rings = Promise.resolve(reaches(ben, "incoming"));
  await anna.page.route(/\/sync\?/, (route) => rings.then(() => route.continue()));
  await anna.page.reload();
  await whenConnected(anna.page);
  await call(anna);
  await rings;
  await press(ben, "answerCall");
  await Promise.all([anna, ben].map((person) => reaches(person, "connected")));
});

test("a reload ends the call", async () => {
  await connect();
  await ben.page.reload();
  await ends(anna);
  await whenConnected(ben.page);
  await act(ben, "open", roomId);
  await expectRecord({ callType: "voice", missed: false });
});

test.each(["", "in another tab "])("a logout %sends the call", async (another) => {
  const page = another ? await openChat(ben.profile) : ben.page;
  await connect();
  net.controls.homeserver.fail("m.call.hangup", 503, "M_UNKNOWN", 1); // delays the hang-up
  await page.evaluate(() => engine.auth.logout());
  await ends(anna);
  expect(await toastOf(anna)).toBe("Call ended"); // not that the connection was lost
  await expect.poll(async () => (await captures(ben)).running).toBe(0);
});

test("all tabs ring, and one of them accepts the call", async () => {
  const second = { ...ben, page: await openChat(ben.profile) };
  await whenConnected(second.page);
  await call(anna);
  await Promise.all([ben, second].map((tab) => reaches(tab, "incoming")));
  const late = { ...ben, page: await openChat(ben.profile) };
  await reaches(late, "incoming");

  await press(second, "answerCall");
  await reaches(anna, "connected");
  await Promise.all([ben, late].map((tab) => reaches(tab, undefined)));
  await expect.poll(() => loudness(anna)).toBeGreaterThan(0.05);
  expect(await captures(ben)).toEqual({ running: 0, asked: 0 });
});

test("another account in the next tab can accept a call once the first call has ended", async () => {
  const [clara, dora] = [newPhrase(), await newPerson(net, "Dora")];
  const { address } = net.controls.platform.createAccount({ secret: clara, name: "Clara" });
  const next = { ...ben, address, page: await openChat(ben.profile) };
  await whenConnected(next.page);
  await next.page.evaluate((phrase) => engine.auth.addAccount(phrase), clara);
  await whenConnected(next.page);
  const room = await directRoom(dora, next);
  await directRoom(next, dora);
  await connect();

  await dora.page.evaluate((id) => void engine.phone.startCall(id, "voice"), room);
  await reaches(next, "incoming");
  await press(next, "answerCall");
  await expect.poll(() => toastOf(next)).toBe("A call is already running in another tab");
  expect(await statusOf(next)).toBe("incoming");
  await press(ben, "hangup");
  await ends(anna);
  await press(next, "answerCall");
  await Promise.all([dora, next].map((person) => reaches(person, "connected")));
});

test("a call accepted in one tab and declined in another is declined, if the server receives that first", async () => {
  const second = { ...ben, page: await openChat(ben.profile) };
  await whenConnected(second.page);
  await call(anna);
  await Promise.all([ben, second].map((tab) => reaches(tab, "incoming")));
  net.controls.homeserver.fail("m.call.answer", 503, "M_UNKNOWN", Infinity);
  await Promise.all([ben.page.waitForRequest(/m\.call\.answer/), press(ben, "answerCall")]);
  await press(second, "rejectCall");
  await ends(anna);
  await expect.poll(() => toastOf(ben)).toBe("Call ended");
  expect((await captures(ben)).running).toBe(0);
});

test("two users who call each other at the same time are connected", async () => {
  const haveCalled = Promise.all([anna, ben].map((person) => expect.poll(() => statusOf(person)).toBeDefined()));
  for (const { page } of [anna, ben])
    // holds the invitations back until both have called
    await page.route(/m\.call\.invite/, (route) => haveCalled.then(() => route.continue()));
  await Promise.all([anna, ben].map((person) => call(person)));
  for (const person of [anna, ben]) await reaches(person, "connected");
  for (const person of [anna, ben]) await expect.poll(() => loudness(person)).toBeGreaterThan(0.05);
  await press(ben, "hangup");
  await ends(anna);
  for (const person of [anna, ben]) await expect.poll(async () => (await captures(person)).running).toBe(0);
});

test("explains a denied microphone permission, and the next call works", async () => {
  await ben.page.evaluate(() => void (globalThis.refusesDevices = true));
  await call(anna);
  await reaches(ben, "incoming");
  await press(ben, "answerCall");
  await ends(anna);
  expect(await ben.page.evaluate(() => engine.permissionDeniedInfo.value)).toMatchObject({ reason: "denied" });

  await ben.page.evaluate(() => void (globalThis.refusesDevices = false));
  await connect();
  await expect.poll(() => loudness(anna)).toBeGreaterThan(0.05);
});

test("a call accepted on a device without a microphone can still be accepted on another one", async () => {
  const phone = { ...ben, ...(await signIn(net, ben.secret)) };
  await ben.page.evaluate(() => void (navigator.mediaDevices.enumerateDevices = async () => []));
  await call(anna);
  await Promise.all([ben, phone].map((device) => reaches(device, "incoming")));
  await press(ben, "answerCall");
  await reaches(ben, undefined);
  expect(await ben.page.evaluate(() => engine.permissionDeniedInfo.value)).toMatchObject({ reason: "no_input_device" });
  await press(phone, "answerCall");
  await Promise.all([anna, phone].map((device) => reaches(device, "connected")));
});

test("keeps the current microphone if the chosen one is used by another application", async () => {
  await connect();
  await ben.page.evaluate(async () => {
    const devices = await navigator.mediaDevices.enumerateDevices();
    globalThis.busyDevice = devices.findLast(({ kind }) => kind === "audioinput")!.deviceId;
    await engine.phone.setAudioDevice(globalThis.busyDevice);
  });
  expect(await toastOf(ben)).toBe("The microphone can't be used");
  expect(await captures(ben)).toMatchObject({ running: 1 });
  await expect.poll(() => loudness(anna)).toBeGreaterThan(0.05);
});

test("the next call has sound after a change of the microphone and a camera turned on and off", async () => {
  await connect();
  await ben.page.evaluate(async () => {
    const devices = await navigator.mediaDevices.enumerateDevices();
    const { deviceId } = devices.findLast(({ kind }) => kind === "audioinput")!;
    localStorage["merelin_call_audio_device"] = deviceId;
    await engine.phone.setAudioDevice(deviceId);
    await engine.phone.toggleCamera();
    await engine.phone.toggleCamera();
  });
  await press(ben, "hangup");
  await ends(anna);
  await connect();
  await expect.poll(() => loudness(anna)).toBeGreaterThan(0.05);
});

test("replaces an unplugged microphone by another one", async () => {
  await connect();
  await ben.page.evaluate(() => {
    for (const track of engine.call.localStream!.getTracks()) track.stop();
    navigator.mediaDevices.dispatchEvent(new Event("devicechange"));
  });
  await expect.poll(async () => (await captures(ben)).running).toBe(1);
  await expect.poll(() => loudness(anna)).toBeGreaterThan(0.05);
});

test("temporary server errors neither end a call nor keep it from ending", async () => {
  const failTwice = (status: number) => net.controls.homeserver.fail(/m\.call\./, status, "M_UNKNOWN", 2);
  failTwice(502);
  await call(anna);
  await reaches(ben, "incoming");
  failTwice(429);
  await press(ben, "answerCall");
  await reaches(anna, "connected");
  failTwice(503);
  await press(ben, "toggleCamera");
  await expect.poll(() => brightness(anna)).toBeGreaterThan(20);
  failTwice(502);
  await press(ben, "hangup");
  await ends(anna);
  await expectRecord({ callType: "video", missed: false });
});

test("delayed call events are sent in their order", async () => {
  const { fail, clearFaults } = net.controls.homeserver;
  const runUntilRetried = async ({ page }: Person, operation: () => Promise<void>, event: string) => {
    await Promise.all([page.waitForRequest(new RegExp(event)), operation()]);
    await page.waitForRequest(new RegExp(event));
  };
  await call(anna);
  await reaches(ben, "incoming");
  fail("m.call.answer", 503, "M_UNKNOWN", Infinity);
  await runUntilRetried(ben, () => press(ben, "answerCall"), "m.call.answer");
  await press(ben, "hangup");
  clearFaults();
  await ends(anna);
  expect(await toastOf(anna)).toBe("Call ended");

  fail(/m\.call\./, 503, "M_UNKNOWN", Infinity);
  await runUntilRetried(anna, () => call(anna), "m.call.invite");
  await runUntilRetried(anna, () => press(anna, "hangup"), "m.call.hangup");
  await call(anna);
  clearFaults();
  await reaches(ben, "incoming");
  await press(ben, "answerCall");
  await reaches(anna, "connected");
});

test("ends the call if the server rejects the answer", async () => {
  await call(anna);
  await reaches(ben, "incoming");
  net.controls.homeserver.fail("m.call.answer", 403, "M_FORBIDDEN");
  await press(ben, "answerCall");
  await ends(anna);
  await reaches(ben, undefined);
  expect((await captures(ben)).running).toBe(0);
});

test("a call continues with sound only if the camera can't be used, and shows why", async () => {
  await anna.page.evaluate(() => void (globalThis.busyDevice = '"width"')); // is part of each request for a camera
  await call(anna, "video");
  await expect.poll(() => toastOf(anna)).toBe("The camera can't be used");
  await reaches(ben, "incoming");
  await press(ben, "answerCall");
  await Promise.all([anna, ben].map((person) => reaches(person, "connected")));
  await ben.page.evaluate(() => void (globalThis.refusesDevices = true));
  await press(ben, "toggleCamera");
  await expect.poll(() => toastOf(ben)).toBe("The camera can't be used");
  for (const person of [anna, ben]) await expect.poll(() => loudness(person)).toBeGreaterThan(0.05);
});

test("a user can call again after a crash, and is not treated as a second caller", async () => {
  await connect();
  const crash = anna.page.waitForEvent("crash");
  void anna.page.goto("chrome://crash").catch(() => {});
  await crash;
  await reaches(ben, "connecting");
  anna.page = await openChat(anna.profile);
  await whenConnected(anna.page);
  await call(anna);
  await reaches(ben, "incoming");
  await press(ben, "answerCall");
  await Promise.all([anna, ben].map((person) => reaches(person, "connected")));
  await expect.poll(() => loudness(anna)).toBeGreaterThan(0.05);
});

/** Sends a forged call invitation. */
const invite = ({ page }: Person, room: string, callId: string) =>
  page.evaluate(
    async ([room, call_id]) => {
      const connection = new RTCPeerConnection();
      connection.addTransceiver("audio", { streams: [new MediaStream()] });
      const offer = await connection.createOffer();
      const content = { version: "1", party_id: "other", lifetime: 60_000, call_id, offer };
      await engine.service().client!.sendEvent(room, "m.call.invite" as never, content as never);
    },
    [room, callId] as const,
  );

test("ignores a call invitation in a group, and one with the id of the running call", async () => {
  const cara = await newPerson(net, "Cara");
  const group = await act(anna, "createGroup", "Club", [ben.address, cara.address]);
  for (const person of [ben, cara]) await act(person, "join", group);
  await invite(anna, group, "for all");
  await connect(); // fails if the invitation in the group was accepted

  const callId = await anna.page.evaluate(() => engine.call.activeCall!.callId);
  await invite(anna, roomId, callId);
  const invitations = () =>
    ben.page.evaluate((id) => {
      const events = engine.service().client!.getRoom(id)!.getLiveTimeline().getEvents();
      return events.filter((event) => event.getType() === "m.call.invite").length;
    }, roomId);
  await expect.poll(invitations).toBe(2);
  await press(ben, "toggleMute");
  await expect.poll(() => loudness(anna)).toBeLessThan(0.01);
  await press(ben, "hangup");
  await ends(anna);
});

test("a call survives a new sign-in and a short network failure", async () => {
  const control = await ben.page.context().newCDPSession(ben.page);
  const speed = { latency: 0, downloadThroughput: 1e8, uploadThroughput: 1e8 };
  const lose = (packetLoss: number) =>
    control.send("Network.emulateNetworkConditions", { ...speed, offline: packetLoss > 0, packetLoss });
  await control.send("Network.enable");
  await lose(0); // packet loss affects only connections that are opened after this
  await connect();
  const former = await ben.page.evaluateHandle(() => engine.service().client);
  const userId = await ben.page.evaluate(() => engine.service().getUserId()!);
  net.controls.homeserver.expireTokens(userId);
  await ben.page.waitForFunction((old) => engine.service().isReady() && engine.service().client !== old, former);

  await lose(100);
  await Promise.all([anna, ben].map((person) => reaches(person, "connecting")));
  await lose(0);
  await Promise.all([anna, ben].map((person) => reaches(person, "connected")));
  await press(anna, "hangup");
  await ends(ben);
});

test("with Tor, a call uses only the relay, and one that is running when Tor is turned on ends", async () => {
  await anna.page.close();
  await anna.profile.addInitScript(() => void (globalThis.desktopShell = { isDesktop: true, platform: "linux" }));
  anna.page = await openChat(anna.profile);
  await whenConnected(anna.page);
  await connect();
  await anna.page.evaluate(() => {
    localStorage["kavro-chat:tor_mode"] = JSON.stringify("always");
    dispatchEvent(new StorageEvent("storage"));
  });
  await ends(ben);
  await anna.page.waitForFunction(() => engine.relayQuestion.value);
  await anna.page.evaluate(() => engine.relayQuestion.value!(false));
  expect(await statusOf(anna)).toBeOneOf(["ended", undefined]);

  await call(anna);
  await anna.page.waitForFunction(() => engine.relayQuestion.value);
  await anna.page.evaluate(() => engine.relayQuestion.value!(true));
  await reaches(ben, "incoming");
  const connection = await anna.page.evaluate(() => engine.call.matrixCall!.peerConn!.getConfiguration());
  expect(connection.iceTransportPolicy).toBe("relay"); // the browser then offers no direct connection
  expect(connection.iceServers).toEqual([expect.objectContaining({ urls: [expect.stringMatching(/^turn:/)] })]);
});
