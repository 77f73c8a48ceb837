/** The chat database of an account, with the code that reads and writes it. Views read it with `useLiveQuery`. */
export { healCrossDeviceMessages } from "./crossDeviceRepair";
export { ChatDatabase } from "./database";
export { DecryptionWorker } from "./decryptionWorker";
export * from "./displayMessage";
export { resolveEditBody, withoutEditMark } from "./editBody";
export { EventWriter, type IncomingMessage } from "./eventWriter";
export type { ContiguousRange, HistoryGap } from "./historyGaps";
export { useLiveQuery } from "./liveQuery";
export { previewAfterEdit, type FetchPreview } from "./linkPreviews";
export type { IncomingEdit, RawEvent } from "./writeEdits";
export { readNewestFirst, searchMessages, MIN_QUERY_LENGTH } from "./messageSearch";
export { MessageRepository } from "./messageRepository";
export {
  escapeTransfer,
  MISSING_TRANSFER,
  UNCHECKED_TRANSFER,
  readMessageText,
  readTransfer,
  transferPreview,
  transferCaption,
} from "./messageText";
export type { NewLocalMessage } from "./ownMessages";
export { WITHOUT_TRACE } from "./queueRedaction";
export { operationsIn, operationsOf, type OperationOf } from "./pendingOperations";
export { perfMark, perfMeasure } from "./perf";
export { previewText, PREVIEW_PLACEHOLDERS } from "./previewText";
export { roomIdOf, type RoomChange } from "./roomChanges";
export { DELETED_PREVIEW, lastReactionOf, refreshLast } from "./lastMessage";
export { storeReactionTargets } from "./reactionTargets";
export * from "./roomRepository";
export { mergeRoom, newRoom, type RoomSyncInput } from "./roomSync";
export type * from "./rows";
export * from "./smallRepositories";
export type { StoredHistory } from "./storedHistory";
export {
  addReaction,
  applyVoteToPollInfo,
  isEmoji,
  isSafeKey,
  removeOwnVote,
  removeReactionOf,
  type IncomingReaction,
} from "./votesAndReactions";
