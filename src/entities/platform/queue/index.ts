/**
 * The queue of chain actions: `Actions` holds an `Account` for each signing address, which holds its `Action`s. Where
 * to start reading: `lifecycle.ts` for the states of an action, `processing.ts` and `sending.ts` for its way into a
 * block, `replacement.ts` for why nothing is paid twice.
 */
export { Account } from "./account";
export { Action, type ActionSettings, type ActionStatus, type TransferMessage } from "./action";
export { errorCodesAndActions, errorCodesAndActionsExecutors, type Code } from "./failures";
export { ActionOptions } from "./options";
export type { NodeClient, QueueApp } from "./page";
export { Actions, type QueueEvents } from "./queue";
export type { UnspentOutput } from "./unspents";
