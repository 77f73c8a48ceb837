/** Somebody on an Android phone and somebody at a browser call each other. */
import type { Page } from "playwright";
import { expect, inject, test } from "vitest";
import { fakeDevices } from "../tools/browser.js";
import { notice, useChromium } from "./chromium";
import { callingPhone } from "./nativeWebRtc";
import { meet, newAccount, signIn } from "./people";
import { phoneShell } from "./shells";
import { button, chooseForChat, movingPictures, say } from "./steps";

useChromium({ args: [...fakeDevices, "--allow-loopback-in-peer-connection"] });

/** The last call of a plugin's method, by what it was given. */
const lastTold = (page: Page, name: string) =>
  page.evaluate((name) => shell.calls.findLast((call) => call.name === name)?.options as Record<string, string>, name);

const isTold = (page: Page, name: string) =>
  page.evaluate((name) => shell.calls.some((call) => call.name === name), name);

const press = (page: Page, event: string, choice: object) =>
  page.evaluate(([event, choice]) => shell.emit("NativeCall", event as string, choice), [event, choice]);

/** The loudest of two seconds, from 0 to 1: the made-up microphone beeps once a second. */
const loudness = (page: Page) =>
  page.evaluate(async () => {
    const stream = document.querySelector("audio")?.srcObject as MediaStream | null;
    if (!stream?.getAudioTracks().length) return 0;
    const context = new AudioContext();
    const analyser = context.createAnalyser();
    context.createMediaStreamSource(stream).connect(analyser);
    const samples = new Float32Array(analyser.fftSize);
    let loudest = 0;
    for (const end = performance.now() + 2000; performance.now() < end;) {
      analyser.getFloatTimeDomainData(samples);
      loudest = Math.max(loudest, ...samples.map(Math.abs));
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    await context.close();
    return loudest;
  });

/** Somebody on a phone and somebody at a browser, with a chat of their own. */
async function begin(name: string, other: string, prepare: (page: Page) => Promise<unknown>): Promise<[Page, Page]> {
  const [owner, caller] = await Promise.all([newAccount(name), newAccount(other)]);
  // by a service worker, requests would go past the tests
  const [phone, desk] = [await signIn(owner, { prepare, serviceWorkers: "block" }), await signIn(caller)];
  await meet([phone, name], [desk, other]);
  return [phone, desk];
}

test("a phone calls and is called, by its own screens too; what is off there is not heard or seen", async () => {
  const [phone, desk] = await begin("Gus", "Odo", callingPhone({ PushData: {} }));
  await chooseForChat(phone, "Video call");
  await desk.getByRole("alertdialog", { name: "Incoming video call: Gus" }).waitFor();
  await button(desk, "Accept").click();
  await expect.poll(() => movingPictures(desk)).toBe(2);
  await expect.poll(() => loudness(desk)).toBeGreaterThan(0.05);
  expect(await lastTold(phone, "launchCallUI")).toMatchObject({ callerName: "Odo", direction: "outgoing" });
  await expect.poll(() => lastTold(phone, "updateRemoteVideoState")).toEqual({ muted: false });

  // the keys of a call fade out, and come back with the focus
  await button(phone, "Mute").press("Enter");
  await expect.poll(() => loudness(desk)).toBeLessThan(0.01);
  await button(phone, "Unmute").press("Enter");
  await expect.poll(() => loudness(desk)).toBeGreaterThan(0.05);
  await button(phone, "Turn camera off").press("Enter");
  await expect.poll(() => movingPictures(desk)).toBe(1);
  await button(phone, "Turn camera on").press("Enter");
  await expect.poll(() => movingPictures(desk)).toBe(2);

  await phone.evaluate(() => void (shell.answers.NativeWebRTC.setLocalTrackEnabled = { error: "unknown here" }));
  await Promise.all([notice(phone, "still hears you"), button(phone, "Mute").press("Enter")]);
  await Promise.all([notice(phone, "still sees you"), button(phone, "Turn camera off").press("Enter")]);
  for (const name of ["Mute", "Turn camera off"]) await button(phone, name).waitFor();
  await phone.evaluate(() => shell.emit("NativeWebRTC", "onNativeVideoToggle", { enabled: false }));
  await button(phone, "Turn camera on").waitFor();

  await button(phone, "Speaker on").press("Enter");
  await expect.poll(() => lastTold(phone, "setAudioDevice")).toEqual({ type: "earpiece" });
  await button(phone, "Speaker off").waitFor();

  const { callId } = await lastTold(phone, "launchCallUI");
  await press(phone, "callDeclined", { callId: "another call" });
  await phone.evaluate(() => shell.emit("NativeWebRTC", "onNativeHangup"));
  await expect.poll(() => lastTold(phone, "reportCallEnded")).toEqual({ callId });
  await expect.poll(() => isTold(phone, "closeAllPeerConnections")).toBe(true); // frees the microphone

  await phone.evaluate(() => void (shell.calls.length = 0));
  await chooseForChat(desk, "Video call");
  await expect.poll(async () => (await lastTold(phone, "ensureIncomingCallVisible"))?.callerName).toBe("Odo");
  await press(phone, "callAnswered", await lastTold(phone, "ensureIncomingCallVisible"));
  await expect.poll(() => loudness(desk)).toBeGreaterThan(0.05);
  expect(await lastTold(phone, "updateRemoteVideoState")).toEqual({ muted: false });
  await button(desk, "Hang up").press("Enter");
  const { callId: second, roomId } = await lastTold(phone, "ensureIncomingCallVisible");
  await expect.poll(() => lastTold(phone, "reportCallEnded")).toEqual({ callId: second });

  await phone.evaluate(
    (push) => {
      shell.emit("PushData", "pushReceived", push); // late: nobody calls any more
      shell.answers.NativeCall.ensureIncomingCallVisible = { error: "unknown to this shell" };
    },
    pushOf({ callId: second, roomId }),
  );
  const third = await ring(desk);
  await expect.poll(() => lastTold(phone, "reportIncomingCall")).toMatchObject(third);
  const rung = await phone.evaluate(() => shell.calls.filter(({ name }) => name === "reportIncomingCall"));
  expect(rung).toHaveLength(1);
});

const pushOf = ({ callId, roomId }: { callId: string; roomId: string }) => ({
  msg_type: "m.call.invite",
  room_id: roomId,
  call_id: callId,
});

/** Rings, and gives what a push would tell the phone. */
async function ring(page: Page): Promise<{ callId: string; roomId: string }> {
  const [request] = await Promise.all([page.waitForRequest(/m\.call\.invite/), button(page, "Voice call").click()]);
  const [, roomId] = /rooms\/([^/]+)/.exec(request.url())!;
  return { callId: request.postDataJSON().call_id, roomId: decodeURIComponent(roomId) };
}

test("a call that was accepted before the application ran is connected, and the sound is freed after a crash", async () => {
  const [phone, desk] = await begin("Jon", "Kim", callingPhone());
  const page = phone.url();
  await phone.goto("about:blank");
  const call = await ring(desk);
  await phone.addInitScript((call) => {
    shell.answers.NativeCall.getPendingAnswer = call;
    shell.answers.NativeCall.getAudioStatus = { mode: "MODE_IN_COMMUNICATION" };
  }, call);
  await phone.goto(page);
  await expect.poll(() => loudness(desk)).toBeGreaterThan(0.05);
  const resume = () => phone.evaluate(() => shell.emit("App", "appStateChange", { isActive: true }));
  const isFreed = () => isTold(phone, "forceStopAudio");
  await resume();
  expect(await isFreed()).toBe(false);

  await button(desk, "Hang up").press("Enter");
  await expect.poll(() => lastTold(phone, "reportCallEnded")).toEqual({ callId: call.callId });
  await expect.poll(() => resume().then(isFreed)).toBe(true);

  const next = await ring(desk);
  await expect.poll(() => lastTold(phone, "ensureIncomingCallVisible")).toMatchObject({ ...next, callerName: "Kim" });
  await Promise.all([notice(desk, "Call declined"), press(phone, "callDeclined", next)]);
});

test("a phone that has slept takes the call of a push, and shows it no longer once the page has crashed", async () => {
  const prepare = callingPhone({ PushData: {} });
  const [phone, desk] = await begin("Ava", "Rob", prepare);
  let die = () => {};
  const hasDied = new Promise<void>((resolve) => (die = resolve));
  await phone.route(/sync\?/, () => die(), { times: 1 }); // the connection, without a word
  await say(desk, "Are you there?");
  await hasDied;
  const call = await ring(desk);
  await phone.evaluate((push) => shell.emit("PushData", "pushReceived", push), pushOf(call));
  await expect.poll(() => lastTold(phone, "reportIncomingCall")).toMatchObject(call);
  await press(phone, "callAnswered", call);
  await expect.poll(() => loudness(desk)).toBeGreaterThan(0.05);

  const { callId } = call;
  const crash = phone.waitForEvent("crash");
  void phone.goto("chrome://crash").catch(() => {});
  await crash;
  const next = await phone.context().newPage();
  await prepare(next);
  await next.goto(inject("page"));
  await expect.poll(() => lastTold(next, "reportCallEnded")).toEqual({ callId });
});

test("who accepts on the phone's screen and ends it there before the call is connected is not heard", async () => {
  const [phone, desk] = await begin("Zoe", "Lev", callingPhone());
  await phone.evaluate(() => void (shell.answers.NativeCall.probeAudioAvailability = { pending: true }));
  const call = await ring(desk);
  await expect.poll(() => lastTold(phone, "ensureIncomingCallVisible")).toMatchObject(call);
  await press(phone, "callAnswered", call);
  await expect.poll(() => isTold(phone, "probeAudioAvailability")).toBe(true);
  await Promise.all([notice(desk, "Call declined"), press(phone, "callEnded", call)]);
  await phone.evaluate(() => void (shell.answers.NativeCall.probeAudioAvailability = { available: true }));
  const lastOfCapture = () =>
    phone.evaluate(() => {
      const names = shell.calls.map(({ name }) => name);
      return names.includes("startLocalMedia") && names.findLast((name) => /^startLocal|^closeAll/.test(name));
    });
  await expect.poll(lastOfCapture).toBe("closeAllPeerConnections");

  const { roomId } = call;
  await press(phone, "callAnswered", { roomId });
  await press(phone, "callEnded", { roomId });
  await desk.getByText("Call declined").waitFor({ state: "detached" });
  await Promise.all([notice(desk, "Call declined"), ring(desk)]);
});

test("an iPhone rings by its own means, and hangs up when the sound is taken from it", async () => {
  const granted = { granted: true };
  const prepare = phoneShell(
    {
      IncomingCallKit: { showIncomingCall: null, getActiveCalls: { calls: [] }, endCall: null },
      IOSCallAudio: {
        requestRecordPermission: granted,
        probeAvailability: { available: true },
        start: null,
        stop: null,
        forceStop: null,
        getStatus: { mode: "MODE_NORMAL" },
      },
    },
    "ios",
  );
  const [phone, desk] = await begin("Quinn", "Max", prepare);
  const { callId, roomId } = await ring(desk);
  await expect.poll(() => lastTold(phone, "showIncomingCall")).toMatchObject({ callId, callerName: "Max" });
  await phone.evaluate((call) => shell.emit("IncomingCallKit", "callAccepted", { call }), {
    callId,
    extra: { roomId },
  });
  await expect.poll(() => loudness(desk)).toBeGreaterThan(0.05);
  const ended = notice(desk, "Call ended");
  await phone.evaluate(() => shell.emit("IOSCallAudio", "audioInterruptionBegan"));
  await ended;
  await expect.poll(() => lastTold(phone, "endCall")).toEqual({ callId });
});
