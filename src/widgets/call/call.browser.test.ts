import { createPinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { createApp, type App } from "vue";
import {
  permissionDeniedInfo,
  useCallStore,
  type ActiveCall,
  type CallService,
  type CallStore,
} from "#features/calls/index";
import { loadCurrentTexts } from "#shared/i18n/index";
import { CallScreens } from "./index";

const service = vi.hoisted(() => {
  const names = ["answerCall", "rejectCall", "hangup", "toggleMute", "setAudioDevice", "setVideoDevice"] as const;
  return Object.fromEntries(names.map((name) => [name, vi.fn()])) as unknown as CallService;
});
vi.mock("#features/calls/useCallService", () => ({ useCallService: () => service, followCalls: vi.fn() }));

const ANNA: ActiveCall = {
  callId: "call",
  roomId: "",
  peerId: "@anna:test",
  peerAddress: "PAnna",
  peerName: "Anna",
  type: "voice",
  direction: "incoming",
  status: "incoming",
};

/** A phone's notch and home bar. */
for (const side of ["left", "right", "top"])
  document.documentElement.style.setProperty(`--safe-area-inset-${side}`, "20px");
document.documentElement.style.setProperty("--app-bottom-inset", "34px");

let app: App;
let call: CallStore;

beforeEach(async () => {
  await loadCurrentTexts();
  vi.clearAllMocks();
  document.body.replaceChildren(document.createElement("main"));
  app = createApp(CallScreens);
  app.use(createPinia());
  call = app.runWithContext(useCallStore);
  app.mount("main");
});
afterEach(() => app.unmount());

const button = (name: string) => page.getByRole("button", { name });
const callWindow = page.getByRole("dialog", { name: "In call with Anna" });

function picture(width: number, height: number): MediaStream {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  canvas.getContext("2d")!.fillRect(0, 0, width, height);
  return canvas.captureStream();
}

test("typing during an incoming call doesn't answer it, but its buttons work by keyboard", async () => {
  const field = document.body.appendChild(document.createElement("input"));
  field.focus();
  call.setActiveCall(ANNA);
  await expect.element(page.getByRole("alertdialog", { name: "Incoming voice call: Anna" })).toHaveFocus();
  await userEvent.keyboard("{Enter} {Escape}");
  expect(service.answerCall).not.toHaveBeenCalled();
  expect(service.rejectCall).not.toHaveBeenCalled();

  const answering = Promise.withResolvers<void>();
  vi.mocked(service.answerCall).mockReturnValueOnce(answering.promise);
  await userEvent.keyboard("{Tab}{Tab}{Enter}");
  expect(service.answerCall).toHaveBeenCalledOnce();
  await expect.element(button("Accept")).toBeDisabled();
  answering.resolve(); // the call could not be accepted, so it goes on ringing
  await expect.element(button("Accept")).toBeEnabled();
  await button("Decline").click();
  expect(service.rejectCall).toHaveBeenCalledOnce();
});

test("a minimized call keeps its sound, and a button opens its window again", async () => {
  const sound = picture(2, 2);
  call.setRemoteStream(sound);
  call.setActiveCall({ ...ANNA, status: "connected" });
  call.callTimer = 3725;
  await expect.element(callWindow).toHaveTextContent("1:02:05");
  await button("Minimize").click();
  await expect.element(callWindow).not.toBeInTheDocument();
  expect(document.querySelector("audio")!.srcObject).toBe(sound);
  await button("Return").click();
  await callWindow.getByRole("button", { name: "Hang up" }).click();
  expect(service.hangup).toHaveBeenCalledOnce();
  call.updateStatus("ended");
  await expect.element(callWindow).not.toBeInTheDocument();
});

test("a shared screen is the large picture until the user selects another one or the sharing ends", async () => {
  call.setLocalStream(picture(160, 90));
  call.setRemoteStream(picture(90, 160));
  call.setActiveCall({ ...ANNA, type: "video", status: "connected" });
  const preview = () => page.getByText("You").element().closest<HTMLElement>(".camera-preview")?.style;
  await expect.poll(() => preview()?.height).toBe("68px");
  const { bottom } = page.getByText("You").element().closest(".camera-preview")!.getBoundingClientRect();
  expect(bottom).toBeLessThan(page.getByRole("toolbar").element().getBoundingClientRect().top);

  call.setRemoteScreenStream(picture(320, 180));
  call.remoteScreenSharing = true;
  await expect.element(button("Anna")).toBeVisible();
  await expect.element(button("Anna (screen)")).not.toBeInTheDocument();
  await button("You").click();
  await expect.element(button("Anna (screen)")).toBeVisible();
  call.remoteScreenSharing = false;
  await expect.poll(() => preview()?.height).toBe("68px");
  expect(call.pinnedTile).toBeNull();
});

test("another microphone can be chosen by keyboard, for this call and the next", async () => {
  call.setActiveCall({ ...ANNA, status: "connected" });
  await button("Devices").click();
  await expect.element(page.getByRole("menuitemradio").first()).toHaveFocus();
  await userEvent.keyboard("{ArrowDown}{Enter}");
  await expect.poll(() => service.setAudioDevice).toHaveBeenCalledOnce();
  const [[chosen]] = vi.mocked(service.setAudioDevice).mock.calls;
  expect(localStorage.getItem("merelin_call_audio_device")).toBe(chosen);
  await expect.element(callWindow).toBeVisible();
});

test.each([
  ["camera", "denied", [], /Camera access is denied.*Allow it beside/],
  ["microphone", "denied", [], /Microphone access is denied.*Allow it beside/],
  ["microphone", "no_input_device", [], /No microphone was found.*try again\. ?Close$/],
  ["microphone", "audio_source_busy", ["Recorder", ""], /in use by: Recorder\./],
  ["microphone", "audio_source_busy", [], /currently used by another app/],
] as const)("a dialog explains why a call was not possible: %s, %s %j", async (device, reason, conflicting, text) => {
  permissionDeniedInfo.value = { device, reason, conflicting: [...conflicting] };
  await expect.element(page.getByRole("dialog", { name: "Device access denied" })).toHaveTextContent(text);
  await button("Close").click();
  expect(permissionDeniedInfo.value).toBeNull();
});
