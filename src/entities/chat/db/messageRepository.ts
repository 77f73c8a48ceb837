/**
 * Access to the table `messages`. This file only lists the operations. They are plain functions in the files imported here, and
 * call each other directly. `bind` passes the database to them, and `bindWithClock` also the home server's clock.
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

  private bind<Arguments extends unknown[], Result>(operation: (db: ChatDatabase, ...args: Arguments) => Result) {
    return (...args: Arguments): Result => operation(this.db, ...args);
  }

  private bindWithClock<Arguments extends unknown[], Result>(
    operation: (context: own.MessageContext, ...args: Arguments) => Result,
  ) {
    return (...args: Arguments): Result => operation(this, ...args);
  }

  // messages of a room
  readonly getMessages = this.bind(reading.getMessages);
  readonly getMessagesBetween = this.bind(reading.getMessagesBetween);
  readonly getMessagesAfter = this.bind(reading.getMessagesAfter);
  readonly getMessagesOf = this.bind(reading.getMessagesOf);
  readonly getPendingMessages = this.bind(reading.getPendingMessages);
  readonly getCallsAfter = this.bind(reading.getCallsAfter);
  readonly getLastNonDeleted = this.bind(reading.getLastNonDeleted);
  readonly hasAny = this.bind(reading.hasAny);
  readonly countInbound = this.bind(reading.countInbound);
  readonly countInboundAfter = this.bind(reading.countInboundAfter);
  readonly getLastTimeOfOthers = this.bind(reading.getLastTimeOfOthers);

  // single messages
  readonly getById = this.bind(reading.getById);
  readonly getByEventId = this.bind(reading.getByEventId);
  readonly getByEventIds = this.bind(reading.getByEventIds);
  readonly getOfAnyRoom = this.bind(reading.getOfAnyRoom);
  readonly getByClientId = this.bind(reading.getByClientId);
  readonly isDeleted = this.bind(reading.isDeleted);
  readonly getServerTime = this.bind(reading.getServerTime);
  readonly getTransfers = this.bind(reading.getTransfers);

  // own messages until the home server has them
  readonly newMessage = this.bindWithClock(own.newMessage);
  readonly createLocal = this.bindWithClock(own.createLocal);
  readonly createAll = this.bindWithClock(own.createAll);
  readonly updateStatus = this.bind(own.updateStatus);
  readonly updateUploadProgress = this.bind(own.updateUploadProgress);
  readonly markFailed = this.bind(own.markFailed);
  readonly moveUnsentAfter = this.bind(own.moveUnsentAfter);
  readonly confirmSent = this.bindWithClock(confirming.confirmSent);
  readonly confirmMediaSent = this.bindWithClock(confirming.confirmMediaSent);
  readonly recoverStuckMedia = this.bindWithClock(interrupted.recoverStuckMedia);
  readonly renewBlobUrls = this.bind(interrupted.renewBlobUrls);
  readonly cleanupCancelledUploads = this.bindWithClock(interrupted.cleanupCancelledUploads);

  // messages from the home server, and what happens to them
  readonly bulkInsert = this.bindWithClock(bulkInsert);
  readonly edit = this.bind(applyEdits);
  readonly changeReactions = this.bind(updates.changeReactions);
  readonly updateReactions = this.bind(updates.updateReactions);
  readonly updateFileInfo = this.bind(updates.updateFileInfo);
  readonly updatePollInfo = this.bind(updates.updatePollInfo);
  readonly patchUnresolvedReplies = this.bind(quotes.patchUnresolvedReplies);

  // deleted messages
  readonly softDelete = this.bind(removal.softDelete);
  readonly markReplyDeleted = this.bind(quotes.markReplyDeleted);
  readonly emptyLaterQuotes = this.bind(quotes.emptyLaterQuotes);
  readonly purgeBeforeTimestamp = this.bind(removal.purgeBeforeTimestamp);
  readonly purgeCleared = this.bind(removal.purgeCleared);
}
