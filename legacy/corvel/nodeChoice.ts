/** Stores which of the page's nodes the user has chosen. */
import type { Platform } from "./platform";
import { writeText, readText } from "./localStorage";

export interface NodeRecord {
  id?: string;
  host?: string;
  port?: number | string;
}

const KEY = "nodeid2";

function readChoice(): NodeRecord | null {
  try {
    return JSON.parse(readText(KEY) ?? "null");
  } catch {
    return null;
  }
}

export const createNodeChoice = (platform: Platform) => ({
  load(): void {
    if (platform.nodes?.length) platform.nodeid = readChoice() ?? platform.nodes[0];
  },
  save: (): void => writeText(KEY, platform.nodeid && JSON.stringify(platform.nodeid)),
});
