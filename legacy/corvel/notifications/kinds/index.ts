import type { Platform } from "../../platform";
import type { Templates } from "../templates";
import { blockKinds } from "./blocks";
import { KindHelp, type Kind } from "./kind";
import { socialKinds } from "./social";
import { transactionKind } from "./transactions";

export type { Kind } from "./kind";

/** Other modules add listeners to each, and may keep it from showing toasts. */
export type OpenKind = Kind & Required<Pick<Kind, "clbks" | "refs">>;

export function createKinds(platform: Platform, templates: Templates): Record<string, OpenKind> {
  const help = new KindHelp(platform, templates);
  const kinds: Record<string, Kind> = {
    /** The proxy has taken an address: nothing to show. */
    registered: { loadMore: ({ addr }) => platform.ws?.acknowledge(addr) },
    connectionfailed: { loadMore: () => {} },
    transaction: transactionKind(help),
    ...blockKinds(help),
    ...socialKinds(help),
  };
  return Object.fromEntries(Object.entries(kinds).map(([name, kind]) => [name, { clbks: {}, refs: {}, ...kind }]));
}
