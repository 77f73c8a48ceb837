import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";

/** The path of a Chromium on PATH. The headless shell comes first, since its pages open several times as fast. */
export const browserPath = ["chromium-headless-shell", "chromium", "chromium-browser", "google-chrome"]
  .flatMap((name) => process.env.PATH.split(delimiter).map((folder) => join(folder, name)))
  .find(existsSync);

/** Arguments for a fake camera and microphone, and the permission to use them. */
export const fakeDevices = ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"];
