import { afterEach, beforeEach, expect, test, vi } from "vitest";

const getUserMedia = vi.fn(async () => "stream");
vi.stubGlobal("navigator", { platform: "", userAgent: "", mediaDevices: { getUserMedia } });
const { MRLMediaCs } = await import("./recording");
const { get } = new MRLMediaCs();

/** A fake phone shell with the given permissions. Missing ones cause an error. */
function phone(platform: string, granted: Record<string, boolean | undefined>) {
  const asked: string[] = [];
  const answer = (name: string, make: (is: boolean) => unknown) => (done: (answer: any) => void, fail: () => void) => {
    asked.push(name);
    if (granted[name] === undefined) fail();
    else done(make(granted[name]));
  };
  const android = (operation: string) => (name: string, done: () => void, fail: () => void) =>
    answer(`${operation} ${name}`, (hasPermission) => ({ hasPermission }))(done, fail);
  const permissions = {
    RECORD_AUDIO: "audio",
    CAMERA: "video",
    checkPermission: android("check"),
    requestPermission: android("request"),
  };
  const audioroute = {
    hasMicrophonePermission: answer("audio", Boolean),
    hasCameraPermission: answer("video", Boolean),
  };
  vi.stubGlobal("device", { platform });
  vi.stubGlobal("cordova", { plugins: platform === "iOS" ? { audioroute } : { permissions } });
  return asked;
}
const BOTH = { audio: true, video: true };

beforeEach(() => void vi.spyOn(console, "error").mockImplementation(() => {}));
afterEach(() => {
  vi.stubGlobal("cordova", undefined);
  getUserMedia.mockClear();
});

test("without the phone shell, the browser asks for permission", async () => {
  expect(await get(BOTH)).toBe("stream");
  expect(getUserMedia).toHaveBeenCalledExactlyOnceWith(BOTH);
});

test.each<[string, object, Record<string, boolean | undefined>, string[], boolean]>([
  ["Android", BOTH, { "check audio": true, "check video": true }, ["check audio", "check video"], true],
  ["Android", BOTH, { "request audio": false }, ["check audio", "request audio"], false],
  [
    "Android",
    { video: true },
    { "check video": false, "request video": false },
    ["check video", "request video"],
    true,
  ],
  ["Android", { video: true }, { "check video": false }, ["check video", "request video"], false],
  ["Android", {}, {}, [], true],
  ["iOS", { video: true }, { video: true, audio: false }, ["video", "audio"], false],
  ["iOS", BOTH, { video: true, audio: true }, ["audio", "video", "audio"], true],
])("on %s, %j with the permissions %j", async (platform, settings, granted, expected, isGiven) => {
  const asked = phone(platform, granted);
  if (isGiven) expect(await get(settings)).toBe("stream");
  else await expect(get(settings)).rejects.toBe("permissions");
  expect(asked).toEqual(expected);
  expect(getUserMedia).toHaveBeenCalledTimes(isGiven ? 1 : 0);
});
