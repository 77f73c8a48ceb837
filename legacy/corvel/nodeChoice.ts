/** The node that the user has chosen among those that the page lists. */
import type { Platform } from "./platform";
import { keepText, storedText } from "./stored";

export interface NodeRecord {
  id?: string;
  host?: string;
  port?: number | string;
}

const KEY = "nodeid2";

function stored(): NodeRecord | null {
  try {
    return JSON.parse(storedText(KEY) ?? "null");
  } catch {
    return null;
  }
}

export const nodeChoice = (platform: Platform) => ({
  load(): void {
    if (platform.nodes?.length) platform.nodeid = stored() ?? platform.nodes[0];
  },
  save: (): void => keepText(KEY, platform.nodeid && JSON.stringify(platform.nodeid)),
});
