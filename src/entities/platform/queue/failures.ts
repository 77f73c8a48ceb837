/**
 * Everything in the queue fails with a code: a short text of the queue, or the number by which a node refuses. The
 * node's own table of codes tells what to do about them.
 */
import type { Action } from "./action.ts";
import { inFuture, MINUTE } from "./times.ts";

export type Code = string | number;

/** The numeric code of a node's or proxy's answer, else the failure's text. */
export function codeOf(failure: unknown): Code {
  if (typeof failure === "string" || typeof failure === "number") return failure || "actions_rejected";
  const { code, message } = (failure ?? {}) as { code?: Code; message?: string };
  return code || message || "actions_rejected";
}

type Executor = (action: Action, code: Code) => Promise<void>;

const standsAsRejected: Executor = async (_action, code) => {
  throw code;
};

export const errorCodesAndActionsExecutors: Record<"wait" | "limit" | "useraction", Executor> = {
  /** Tries again later. A repeated rejection does not move the time. */
  async wait(action) {
    action.rejectWait ??= inFuture(2 * MINUTE);
  },
  limit: standsAsRejected,
  useraction: standsAsRejected,
};

const codes = { wait: [1, 28, 37, 261], limit: [2, 3, 15, 29, 31, 49, 61, 65], useraction: [11, 18] } as const;

export const errorCodesAndActions: Record<string, Executor> = Object.fromEntries(
  Object.entries(codes).flatMap(([name, list]) =>
    list.map((code) => [code, errorCodesAndActionsExecutors[name as keyof typeof codes]]),
  ),
);
