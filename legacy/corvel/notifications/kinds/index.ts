import type { Platform } from "../../platform";
import type { Templates } from "../templates";
import { createBlockKinds } from "./blocks";
import { KindContext, type Kind } from "./kindContext";
import { createSocialKinds } from "./social";
import { createTransactionKind } from "./transactions";

export type { Kind } from "./kindContext";

/** Other modules can add listeners, and switch off the toasts. */
export type ExtensibleKind = Kind & Required<Pick<Kind, "clbks" | "refs">>;

export function createKinds(platform: Platform, templates: Templates): Record<string, ExtensibleKind> {
  const context = new KindContext(platform, templates);
  const kinds: Record<string, Kind> = {
    /** Confirms that the proxy has registered an address. */
    registered: { loadMore: ({ addr }) => platform.ws?.acknowledge(addr) },
    /** Dropped, since `done` is not called. */
    connectionfailed: { loadMore: () => {} },
    transaction: createTransactionKind(context),
    ...createBlockKinds(context),
    ...createSocialKinds(context),
  };
  return Object.fromEntries(Object.entries(kinds).map(([name, kind]) => [name, { clbks: {}, refs: {}, ...kind }]));
}
