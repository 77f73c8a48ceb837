/** The chat database of an account, and what writes into it. Views read it with `useLiveQuery`. */
export { healCrossDeviceMessages } from "./crossDeviceHeal";
export { ChatDatabase } from "./database";
export { DecryptionWorker } from "./decryptionWorker";
export * from "./displayMessage";
export { resolveEditBody, withoutEditMark, type EditSource } from "./editBody";
export { EventWriter, type IncomingMessage } from "./eventWriter";
export { HistoryHoles, type HistoryHole } from "./historyHoles";
export { useLiveQuery, type LiveQuery } from "./liveQuery";
export type { FetchPreview } from "./linkPreviews";
export type { IncomingEdit, IncomingReceipt, RawEvent } from "./messageChanges";
export { readNewestFirst, searchMessages, SHORTEST_QUERY, type SearchedRoom } from "./messageSearch";
export { MessageRepository } from "./messageRepository";
export { readMessageText, readTransfer, transferText, type TextDetails } from "./messageText";
export type { NewLocalMessage } from "./ownMessages";
export { operationsIn, operationsOf, type OperationOf } from "./pendingOperations";
export { perfMark, perfMeasure } from "./perf";
export { roomIdOf, type RoomChange } from "./roomChanges";
export * from "./roomRepository";
export type { RoomSyncInput } from "./roomSync";
export type * from "./rows";
export type { MergeOutcome } from "./serverMessages";
export * from "./smallRepositories";
export {
  addReaction,
  applyVoteToPollInfo,
  isSafeKey,
  removeReactionEvent,
  removeOwnVote,
  removeReactionOf,
  type IncomingReaction,
  type IncomingVote,
} from "./votesAndReactions";
