import type { Platform } from "../../platform.ts";
import type { Templates } from "../templates.ts";
import { blockKinds } from "./blocks.ts";
import { KindHelp, type Kind } from "./kind.ts";
import { socialKinds } from "./social.ts";
import { transactionKind } from "./transactions.ts";

export type { Kind } from "./kind.ts";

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
