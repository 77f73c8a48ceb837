/** Calls between a phone and a desktop browser. */
import type { Page } from "playwright";
import { expect, inject, test } from "vitest";
import { fakeDevices } from "../tools/browser.js";
import { waitForToast, useChromium } from "./chromium";
import { phoneShellWithCalls } from "./nativeWebRtc";
import { startChat, newAccount, signIn } from "./people";
import { phoneShell } from "./shells";
import { button, chooseChatAction, countPlayingVideos, sendMessage } from "./steps";

useChromium({ args: [...fakeDevices, "--allow-loopback-in-peer-connection"] });

/** The options of the last call of a plugin's method. */
const lastOptionsOf = (page: Page, name: string) =>
  page.evaluate((name) => shell.calls.findLast((call) => call.name === name)?.options as Record<string, string>, name);

const wasCalled = (page: Page, name: string) =>
  page.evaluate((name) => shell.calls.some((call) => call.name === name), name);

const emitCallEvent = (page: Page, event: string, choice: object) =>
  page.evaluate(([event, choice]) => shell.emit("NativeCall", event as string, choice), [event, choice]);

/** The highest volume within two seconds, from 0 to 1. The fake microphone beeps once a second. */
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

/** Opens the page for a user on a phone and one on a desktop, and starts a chat between them. */
async function openPhoneAndDesktop(
  name: string,
  other: string,
  prepare: (page: Page) => Promise<unknown>,
): Promise<[Page, Page]> {
  const [owner, caller] = await Promise.all([newAccount(name), newAccount(other)]);
  // a service worker's requests can't be intercepted
  const [phone, desk] = [await signIn(owner, { prepare, serviceWorkers: "block" }), await signIn(caller)];
  await startChat([phone, name], [desk, other]);
  return [phone, desk];
}

test("a phone calls and is called, also through its native screens, and can turn microphone and camera off", async () => {
  const [phone, desk] = await openPhoneAndDesktop("Gus", "Odo", phoneShellWithCalls({ PushData: {} }));
  await chooseChatAction(phone, "Video call");
  await desk.getByRole("alertdialog", { name: "Incoming video call: Gus" }).waitFor();
  await button(desk, "Accept").click();
  await expect.poll(() => countPlayingVideos(desk)).toBe(2);
  await expect.poll(() => loudness(desk)).toBeGreaterThan(0.05);
  expect(await lastOptionsOf(phone, "launchCallUI")).toMatchObject({ callerName: "Odo", direction: "outgoing" });
  await expect.poll(() => lastOptionsOf(phone, "updateRemoteVideoState")).toEqual({ muted: false });

  // the buttons of a call may be hidden until they get the focus
  await button(phone, "Mute").press("Enter");
  await expect.poll(() => loudness(desk)).toBeLessThan(0.01);
  await button(phone, "Unmute").press("Enter");
  await expect.poll(() => loudness(desk)).toBeGreaterThan(0.05);
  await button(phone, "Turn camera off").press("Enter");
  await expect.poll(() => countPlayingVideos(desk)).toBe(1);
  await button(phone, "Turn camera on").press("Enter");
  await expect.poll(() => countPlayingVideos(desk)).toBe(2);

  // if the phone can't turn them off, the user gets a warning
  await phone.evaluate(() => void (shell.answers.NativeWebRTC.setLocalTrackEnabled = { error: "unknown here" }));
  await Promise.all([waitForToast(phone, "still hears you"), button(phone, "Mute").press("Enter")]);
  await Promise.all([waitForToast(phone, "still sees you"), button(phone, "Turn camera off").press("Enter")]);
  for (const name of ["Mute", "Turn camera off"]) await button(phone, name).waitFor();
  await phone.evaluate(() => shell.emit("NativeWebRTC", "onNativeVideoToggle", { enabled: false }));
  await button(phone, "Turn camera on").waitFor();

  await button(phone, "Speaker on").press("Enter");
  await expect.poll(() => lastOptionsOf(phone, "setAudioDevice")).toEqual({ type: "earpiece" });
  await button(phone, "Speaker off").waitFor();

  const { callId } = await lastOptionsOf(phone, "launchCallUI");
  await emitCallEvent(phone, "callDeclined", { callId: "another call" });
  await phone.evaluate(() => shell.emit("NativeWebRTC", "onNativeHangup"));
  await expect.poll(() => lastOptionsOf(phone, "reportCallEnded")).toEqual({ callId });
  await expect.poll(() => wasCalled(phone, "closeAllPeerConnections")).toBe(true); // frees the microphone

  await phone.evaluate(() => void (shell.calls.length = 0));
  await chooseChatAction(desk, "Video call");
  await expect.poll(async () => (await lastOptionsOf(phone, "ensureIncomingCallVisible"))?.callerName).toBe("Odo");
  await emitCallEvent(phone, "callAnswered", await lastOptionsOf(phone, "ensureIncomingCallVisible"));
  await expect.poll(() => loudness(desk)).toBeGreaterThan(0.05);
  expect(await lastOptionsOf(phone, "updateRemoteVideoState")).toEqual({ muted: false });
  await button(desk, "Hang up").press("Enter");
  const { callId: second, roomId } = await lastOptionsOf(phone, "ensureIncomingCallVisible");
  await expect.poll(() => lastOptionsOf(phone, "reportCallEnded")).toEqual({ callId: second });

  await phone.evaluate(
    (push) => {
      shell.emit("PushData", "pushReceived", push); // late: the call has ended
      shell.answers.NativeCall.ensureIncomingCallVisible = { error: "unknown to this shell" };
    },
    pushOf({ callId: second, roomId }),
  );
  // the late push doesn't ring, and an older shell rings by another method
  const third = await startCall(desk);
  await expect.poll(() => lastOptionsOf(phone, "reportIncomingCall")).toMatchObject(third);
  const rung = await phone.evaluate(() => shell.calls.filter(({ name }) => name === "reportIncomingCall"));
  expect(rung).toHaveLength(1);
});

const pushOf = ({ callId, roomId }: { callId: string; roomId: string }) => ({
  msg_type: "m.call.invite",
  room_id: roomId,
  call_id: callId,
});

/** Starts a call, and returns the data that a push would have. */
async function startCall(page: Page): Promise<{ callId: string; roomId: string }> {
  const [request] = await Promise.all([page.waitForRequest(/m\.call\.invite/), button(page, "Voice call").click()]);
  const [, roomId] = /rooms\/([^/]+)/.exec(request.url())!;
  return { callId: request.postDataJSON().call_id, roomId: decodeURIComponent(roomId) };
}

test("connects a call that was accepted before the application started, and releases the audio after a crash", async () => {
  const [phone, desk] = await openPhoneAndDesktop("Jon", "Kim", phoneShellWithCalls());
  const page = phone.url();
  await phone.goto("about:blank");
  const call = await startCall(desk);
  await phone.addInitScript((call) => {
    shell.answers.NativeCall.getPendingAnswer = call;
    shell.answers.NativeCall.getAudioStatus = { mode: "MODE_IN_COMMUNICATION" };
  }, call);
  await phone.goto(page);
  await expect.poll(() => loudness(desk)).toBeGreaterThan(0.05);
  const resume = () => phone.evaluate(() => shell.emit("App", "appStateChange", { isActive: true }));
  const isFreed = () => wasCalled(phone, "forceStopAudio");
  await resume();
  expect(await isFreed()).toBe(false);

  await button(desk, "Hang up").press("Enter");
  await expect.poll(() => lastOptionsOf(phone, "reportCallEnded")).toEqual({ callId: call.callId });
  await expect.poll(() => resume().then(isFreed)).toBe(true);

  const next = await startCall(desk);
  await expect
    .poll(() => lastOptionsOf(phone, "ensureIncomingCallVisible"))
    .toMatchObject({ ...next, callerName: "Kim" });
  await Promise.all([waitForToast(desk, "Call declined"), emitCallEvent(phone, "callDeclined", next)]);
});

test("accepts a pushed call after the phone slept, and reports its end after the page has crashed", async () => {
  const prepare = phoneShellWithCalls({ PushData: {} });
  const [phone, desk] = await openPhoneAndDesktop("Ava", "Rob", prepare);
  let stall = () => {};
  const hasStalled = new Promise<void>((resolve) => (stall = resolve));
  await phone.route(/sync\?/, () => stall(), { times: 1 }); // the sync gets no response
  await sendMessage(desk, "Are you there?");
  await hasStalled;
  const call = await startCall(desk);
  await phone.evaluate((push) => shell.emit("PushData", "pushReceived", push), pushOf(call));
  await expect.poll(() => lastOptionsOf(phone, "reportIncomingCall")).toMatchObject(call);
  await emitCallEvent(phone, "callAnswered", call);
  await expect.poll(() => loudness(desk)).toBeGreaterThan(0.05);

  const { callId } = call;
  const crash = phone.waitForEvent("crash");
  void phone.goto("chrome://crash").catch(() => {});
  await crash;
  const next = await phone.context().newPage();
  await prepare(next);
  await next.goto(inject("page"));
  await expect.poll(() => lastOptionsOf(next, "reportCallEnded")).toEqual({ callId });
});

test("a call that is accepted and ended on the phone's native screen at once never uses the microphone", async () => {
  const [phone, desk] = await openPhoneAndDesktop("Zoe", "Lev", phoneShellWithCalls());
  await phone.evaluate(() => void (shell.answers.NativeCall.probeAudioAvailability = { pending: true }));
  const call = await startCall(desk);
  await expect.poll(() => lastOptionsOf(phone, "ensureIncomingCallVisible")).toMatchObject(call);
  await emitCallEvent(phone, "callAnswered", call);
  await expect.poll(() => wasCalled(phone, "probeAudioAvailability")).toBe(true);
  await Promise.all([waitForToast(desk, "Call declined"), emitCallEvent(phone, "callEnded", call)]);
  await phone.evaluate(() => void (shell.answers.NativeCall.probeAudioAvailability = { available: true }));
  const lastOfCapture = () =>
    phone.evaluate(() => {
      const names = shell.calls.map(({ name }) => name);
      return names.includes("startLocalMedia") && names.findLast((name) => /^startLocal|^closeAll/.test(name));
    });
  await expect.poll(lastOfCapture).toBe("closeAllPeerConnections");

  // if the shell reports only the room, the choice applies to the next call in it
  const { roomId } = call;
  await emitCallEvent(phone, "callAnswered", { roomId });
  await emitCallEvent(phone, "callEnded", { roomId });
  await desk.getByText("Call declined").waitFor({ state: "detached" });
  await Promise.all([waitForToast(desk, "Call declined"), startCall(desk)]);
});

test("an iPhone rings through its own call screen, and hangs up when another application takes the audio", async () => {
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
  const [phone, desk] = await openPhoneAndDesktop("Quinn", "Max", prepare);
  const { callId, roomId } = await startCall(desk);
  await expect.poll(() => lastOptionsOf(phone, "showIncomingCall")).toMatchObject({ callId, callerName: "Max" });
  await phone.evaluate((call) => shell.emit("IncomingCallKit", "callAccepted", { call }), {
    callId,
    extra: { roomId },
  });
  await expect.poll(() => loudness(desk)).toBeGreaterThan(0.05);
  const ended = waitForToast(desk, "Call ended");
  await phone.evaluate(() => shell.emit("IOSCallAudio", "audioInterruptionBegan"));
  await ended;
  await expect.poll(() => lastOptionsOf(phone, "endCall")).toEqual({ callId });
});
