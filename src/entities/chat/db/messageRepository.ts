/**
 * Access to the table `messages`. This file only lists the operations. They are plain functions in the files imported here, and
 * call each other directly. `op` passes the database to them, and `timedOp` also the home server's clock.
 */
import * as confirming from "./confirmSent";
import type { ChatDatabase } from "./database";
import { applyEdits } from "./editMessages";
import * as interrupted from "./interruptedSends";
import { bulkInsert } from "./mergeMessages";
import * as removal from "./messageRemoval";
import * as own from "./ownMessages";
import * as quotes from "./quotes";
import * as reading from "./readMessages";
import * as updates from "./updateMessages";

export class MessageRepository {
  constructor(
    readonly db: ChatDatabase,
    readonly serverNow: () => number = Date.now,
  ) {}

  private op<Arguments extends unknown[], Result>(operation: (db: ChatDatabase, ...args: Arguments) => Result) {
    return (...args: Arguments): Result => operation(this.db, ...args);
  }

  private timedOp<Arguments extends unknown[], Result>(
    operation: (context: own.MessageContext, ...args: Arguments) => Result,
  ) {
    return (...args: Arguments): Result => operation(this, ...args);
  }

  // messages of a room
  readonly getMessages = this.op(reading.getMessages);
  readonly getMessagesBetween = this.op(reading.getMessagesBetween);
  readonly getMessagesAfter = this.op(reading.getMessagesAfter);
  readonly getMessagesOf = this.op(reading.getMessagesOf);
  readonly getPendingMessages = this.op(reading.getPendingMessages);
  readonly getCallsAfter = this.op(reading.getCallsAfter);
  readonly getLastNonDeleted = this.op(reading.getLastNonDeleted);
  readonly hasAny = this.op(reading.hasAny);
  readonly countInbound = this.op(reading.countInbound);
  readonly countInboundAfter = this.op(reading.countInboundAfter);
  readonly getLastSentTime = this.op(reading.getLastSentTime);
  readonly getLastTimeOfOthers = this.op(reading.getLastTimeOfOthers);
  readonly hasRecordedGaps = this.op(reading.hasRecordedGaps);

  // single messages
  readonly getById = this.op(reading.getById);
  readonly getByEventId = this.op(reading.getByEventId);
  readonly getByEventIds = this.op(reading.getByEventIds);
  readonly getOfAnyRoom = this.op(reading.getOfAnyRoom);
  readonly getByClientId = this.op(reading.getByClientId);
  readonly isDeleted = this.op(reading.isDeleted);
  readonly getServerTime = this.op(reading.getServerTime);
  readonly getTransfers = this.op(reading.getTransfers);

  // own messages until the home server has them
  readonly newMessage = this.timedOp(own.newMessage);
  readonly createLocal = this.timedOp(own.createLocal);
  readonly createAll = this.timedOp(own.createAll);
  readonly updateStatus = this.op(own.updateStatus);
  readonly updateUploadProgress = this.op(own.updateUploadProgress);
  readonly markFailed = this.op(own.markFailed);
  readonly moveUnsentAfter = this.op(own.moveUnsentAfter);
  readonly confirmSent = this.timedOp(confirming.confirmSent);
  readonly confirmMediaSent = this.timedOp(confirming.confirmMediaSent);
  readonly recoverStuckMedia = this.timedOp(interrupted.recoverStuckMedia);
  readonly renewBlobUrls = this.op(interrupted.renewBlobUrls);
  readonly cleanupCancelledUploads = this.timedOp(interrupted.cleanupCancelledUploads);

  // messages from the home server, and what happens to them
  readonly bulkInsert = this.timedOp(bulkInsert);
  readonly edit = this.op(applyEdits);
  readonly changeReactions = this.op(updates.changeReactions);
  readonly updateReactions = this.op(updates.updateReactions);
  readonly updateFileInfo = this.op(updates.updateFileInfo);
  readonly updatePollInfo = this.op(updates.updatePollInfo);
  readonly patchUnresolvedReplies = this.op(quotes.patchUnresolvedReplies);

  // deleted messages
  readonly softDelete = this.op(removal.softDelete);
  readonly markReplyDeleted = this.op(quotes.markReplyDeleted);
  readonly emptyLaterQuotes = this.op(quotes.emptyLaterQuotes);
  readonly purgeBeforeTimestamp = this.op(removal.purgeBeforeTimestamp);
  readonly purgeCleared = this.op(removal.purgeCleared);
}
