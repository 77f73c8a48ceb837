import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";

/** The path of a Chromium on PATH; without one, Playwright uses its own download. */
export const browserPath = ["chromium", "chromium-browser", "google-chrome"]
  .flatMap((name) => process.env.PATH.split(delimiter).map((folder) => join(folder, name)))
  .find(existsSync);
