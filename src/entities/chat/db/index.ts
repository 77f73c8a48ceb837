/**
 * The chat database of the signed-in account and what keeps it current. `getChatDb()` gives its parts; views read it with
 * `useLiveQuery`, events reach it through `eventWriter`, own messages through `messages.createLocal` and the outbox.
 */
export { ChatDatabase } from "./database";
export * from "./displayMessage";
export { resolveEditBody, withoutEditMark, type EditSource } from "./editBody";
export { EventWriter, type IncomingMessage } from "./eventWriter";
export type { HistoryHole } from "./historyHoles";
export {
  closeChatDb,
  deleteChatDb,
  getChatDb,
  initChatDb,
  isChatDbReady,
  readUserAliases,
  type ChatDbKit,
} from "./kit";
export { useLiveQuery, type LiveQuery } from "./liveQuery";
export type { IncomingEdit, IncomingReceipt } from "./messageChanges";
export { MessageRepository } from "./messageRepository";
export { readMessageText, readTransfer, transferText, type TextDetails } from "./messageText";
export type { NewLocalMessage } from "./ownMessages";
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
  removeReactionOf,
  type IncomingReaction,
  type IncomingVote,
} from "./votesAndReactions";
