/**
 * The queue throws codes: a short text of its own, or the number with which a node refuses a transaction. The table
 * below says how the queue reacts to a node's codes.
 */
import type { Action } from "./action";

export type Code = string | number;

/** The numeric code of a node's or proxy's answer, else the failure's text. */
export function codeOf(failure: unknown): Code {
  if (typeof failure === "string" || typeof failure === "number") return failure || "actions_rejected";
  const { code, message } = (failure ?? {}) as { code?: Code; message?: string };
  return code || message || "actions_rejected";
}

/** Time-outs and busy nodes. The transaction may be in the mempool all the same. */
const NO_ANSWER: Code[] = [2000, 408, 429, -28, -1];
/** The node has the transaction already. */
export const ALREADY_KNOWN = -27;
export const MISSING_INPUTS = -25;
/** The inputs are probably missing or spent. */
export const MAY_BE_SPENT: Code[] = [-26, MISSING_INPUTS, 16, 261];

/** Whether the node may have accepted the transaction despite the failure. */
export const isLostAnswer = (code: Code): boolean => typeof code !== "number" || NO_ANSWER.includes(code);

type Executor = (action: Action, code: Code) => Promise<void>;

const keepRejected: Executor = async (_action, code) => {
  throw code;
};

export const errorCodesAndActionsExecutors: Record<"wait" | "limit" | "useraction", Executor> = {
  async wait(action) {
    action.postpone();
  },
  limit: keepRejected,
  useraction: keepRejected,
};

const codes = { wait: [1, 28, 37, 261], limit: [2, 3, 15, 29, 31, 49, 61, 65], useraction: [11, 18] } as const;

export const errorCodesAndActions: Record<string, Executor> = Object.fromEntries(
  Object.entries(codes).flatMap(([name, list]) =>
    list.map((code) => [code, errorCodesAndActionsExecutors[name as keyof typeof codes]]),
  ),
);
