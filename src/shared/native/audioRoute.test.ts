import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { classifyOutputDevice, startAudioRouting, stopAudioRouting } from "./audioRoute";

const phone = vi.hoisted(() => ({ startAudioRouting: vi.fn(), stopAudioRouting: vi.fn(async () => {}) }));
vi.mock("./systemCalls", () => ({ systemCalls: phone }));
vi.spyOn(console, "warn").mockImplementation(() => {});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([
  ["Bluetooth headset", "bluetooth"],
  ["USB audio", "wired_headset"],
  ["Default - Speakerphone", "speaker"],
  ["Speaker", "speaker"],
  ["Phone speaker", "earpiece"],
  ["Динамик телефона", "earpiece"],
  ["", "earpiece"],
])("the output %j is the phone's %s", (label, type) => expect(classifyOutputDevice(label)).toBe(type));

test("audio routing is requested until the phone provides it, but not after the call", async () => {
  phone.startAudioRouting.mockRejectedValue(new Error("busy")).mockClear();
  void startAudioRouting("voice");
  await vi.advanceTimersByTimeAsync(150);
  phone.startAudioRouting.mockResolvedValue(undefined);
  await vi.advanceTimersByTimeAsync(5000);
  expect(phone.startAudioRouting).toHaveBeenCalledTimes(3);

  phone.startAudioRouting.mockRejectedValue(new Error("busy")).mockClear();
  void startAudioRouting("voice");
  await vi.advanceTimersByTimeAsync(100);
  await stopAudioRouting();
  await vi.advanceTimersByTimeAsync(5000);
  expect(phone.startAudioRouting).toHaveBeenCalledTimes(1);
});
