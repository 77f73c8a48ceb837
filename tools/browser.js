import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";

/** The path of a Chromium on PATH, best the one without a window: its pages open several times as fast. */
export const browserPath = ["chromium-headless-shell", "chromium", "chromium-browser", "google-chrome"]
  .flatMap((name) => process.env.PATH.split(delimiter).map((folder) => join(folder, name)))
  .find(existsSync);

/** A camera and a microphone for a browser without any, and leave to use them. */
export const fakeDevices = ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"];
