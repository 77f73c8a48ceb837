/**
 * Applies edits, reactions, votes, deletions and late decryption to stored messages. Edits, reactions and votes that arrive before
 * their message are stored until it follows. An event only changes messages of its own room, since its sender may lack the
 * right to do so in another one.
 */
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { ENCRYPTED_PLACEHOLDER, type LocalMessage, type PollInfo, type TransferInfo } from "#entities/chat/types";
import { isEqual } from "#shared/lib/isEqual";
import { addDecryptionJobs } from "./decryptionJobs";
import {
  awaitsDecryption,
  isDeletedMessage,
  localMessageTimelineId,
  sortLocalMessagesTimelineAsc,
} from "./displayMessage";
import { PendingRelations, type PendingRelation } from "./pendingRelations";
import { withoutEditMark } from "./editBody";
import { lastReactionOf, refreshLast } from "./lastMessage";
import type { Edit } from "./editMessages";
import { fillPlaceholder } from "./mergeMessages";
import { readMessageText } from "./messageText";
import { withoutRemovedReactions } from "./removedReactions";
import { operationsOf } from "./pendingOperations";
import { storeReactionTargets, targetOf, newReactionsAmong } from "./reactionTargets";
import { RoomPreviews } from "./roomPreviews";
import { ExpiringMap } from "./expiringMap";
import {
  addReaction,
  isEmoji,
  applyVoteToPollInfo,
  removeReactionEvent,
  type IncomingReaction,
  type IncomingVote,
} from "./votesAndReactions";

/** The fields of a raw event that are needed to apply an edit. */
export interface RawEvent {
  event_id?: string;
  sender?: string;
  origin_server_ts?: number;
  content?: { "m.relates_to"?: { rel_type?: string; event_id?: string } };
}

export interface IncomingEdit {
  targetEventId: string;
  /** Edits by anyone but the message's sender are ignored. */
  senderAddress: string;
  newContent: string;
  /** Server time of the edit. */
  editTs?: number;
  /** The raw edit event, while `newContent` is the placeholder for an undecrypted text. */
  encryptedRaw?: RawEvent;
}

export class MessageChanges extends RoomPreviews {
  private readonly pending = new PendingRelations(this.db);
  /** The ids of recently redacted events, with the room of the redaction. */
  protected readonly redacted = new ExpiringMap<string>();

  /** Has to be called after messages are stored. */
  protected async applyPendingRelations(messages: readonly { roomId: string; eventId: string }[]): Promise<void> {
    const roomIds = new Map(messages.map(({ eventId, roomId }) => [eventId, roomId]));
    // usually there are none, so this checks first, without locking the tables for writing
    if (await this.pending.isAnyFor([...roomIds.keys()]))
      await this.db.changeMessages(async () => {
        for (const change of await this.pending.take([...roomIds.keys()])) {
          if ("edit" in change) await this.writeEdit(roomIds.get(change.edit.targetEventId)!, change.edit);
          else if ("vote" in change) await this.writeVote(change.vote);
          else if ("pollEnd" in change) await this.writePollEnd(change.pollEnd.pollEventId, change.pollEnd.endedBy);
          else await this.addReactions([change.reaction]);
        }
      });
    for (const [eventId, roomId] of roomIds)
      if (this.redacted.get(eventId) === roomId) await this.delete(roomId, eventId);
  }

  async writeEdit(roomId: string, edit: IncomingEdit): Promise<void> {
    await this.writeEdits(roomId, [edit]);
  }

  /** Writes all edits of a page of history in one transaction, which is much faster. */
  async writeEdits(roomId: string, edits: readonly IncomingEdit[]): Promise<void> {
    // A message keeps its readable text until the edit can be read too.
    const isReadable = ({ newContent }: IncomingEdit) => newContent !== ENCRYPTED_PLACEHOLDER;
    for (const { encryptedRaw } of edits.filter((edit) => !isReadable(edit)))
      await this.queueEdit(roomId, encryptedRaw);
    const readable = edits.filter(isReadable);
    if (!readable.length) return;
    await this.db.changeMessages(async () => {
      const rows = await this.messages.getOfAnyRoom(readable.map(({ targetEventId }) => targetEventId));
      const byId = new Map(rows.map((row) => [row.eventId!, row]));
      const allowed: Edit[] = [];
      for (const edit of readable) {
        const message = byId.get(edit.targetEventId);
        if (!message) await this.pending.add(roomId, edit.targetEventId, [{ edit }]);
        else if (message.senderId === edit.senderAddress && message.roomId === roomId)
          allowed.push({ ...edit, message });
      }
      const changed = await this.messages.edit(allowed);
      const lastId = (await this.rooms.getRoom(roomId))?.lastMessageEventId;
      const last = changed.find((message) => localMessageTimelineId(message) === lastId);
      if (last) await refreshLast(this.db, last.localId!);
    });
  }

  private async queueEdit(roomId: string, raw?: RawEvent): Promise<void> {
    if (!raw?.event_id) return;
    const job = { eventId: raw.event_id, roomId, encryptedBody: JSON.stringify(raw) };
    await this.db.transaction("rw", this.db.decryptionQueue, async () => addDecryptionJobs(this.db, [job]));
  }

  /** Stores the decrypted text of a queued event. Resolves to false if its message is not stored yet. */
  async writeDecrypted(roomId: string, raw: RawEvent, body: string): Promise<boolean> {
    const eventId = raw.event_id ?? "";
    const relation = raw.content?.["m.relates_to"];
    if (relation?.rel_type === "m.replace" && relation.event_id) {
      await this.writeEdit(roomId, {
        targetEventId: relation.event_id,
        senderAddress: addressFromMatrixId(raw.sender ?? ""),
        newContent: withoutEditMark(body),
        editTs: raw.origin_server_ts,
      });
      await this.db.decryptionQueue.where("eventId").equals(eventId).delete();
      return true;
    }
    return this.db.changeMessages(async () => {
      const message = await this.messages.getByEventId(eventId);
      if (!message) return false;
      const isWaiting = !isDeletedMessage(message) && awaitsDecryption(message);
      const details = isWaiting ? readMessageText(body, message.senderId) : {};
      await fillPlaceholder(this.db, message, details);
      await refreshLast(this.db, message.localId!);
      return true;
    });
  }

  /**
   * Stores whether the transaction of a transfer exists. Several messages can claim the same one. It counts for the first one that
   * `judge` accepts, even if that was deleted since, and is missing for the others.
   */
  async writeTransferProof(txId: string, judge: (message: LocalMessage) => Partial<TransferInfo>): Promise<void> {
    await this.db.changeMessages(async () => {
      const rows = await this.db.messages.where("transferInfo.txId").equals(txId).toArray();
      let isTaken = false;
      for (const row of sortLocalMessagesTimelineAsc(rows)) {
        const found: Partial<TransferInfo> = isTaken ? { proof: "missing" } : judge(row);
        const transferInfo = { ...row.transferInfo!, ...found };
        isTaken ||= !["missing", undefined].includes(transferInfo.proof);
        if (isEqual(transferInfo, row.transferInfo)) continue;
        await this.db.messages.update(row.localId!, { transferInfo });
        await refreshLast(this.db, row.localId!);
      }
    });
  }

  protected async addReactions(reactions: readonly IncomingReaction[]): Promise<void> {
    const byTarget = new Map<string, IncomingReaction[]>();
    for (const reaction of reactions) {
      if (!isEmoji(reaction.emoji) || this.redacted.get(reaction.eventId)) continue;
      byTarget.set(reaction.targetEventId, [...(byTarget.get(reaction.targetEventId) ?? []), reaction]);
    }
    if (!byTarget.size) return;
    await this.db.changeMessages(async () => {
      const unstored = await newReactionsAmong(this.db, reactions);
      for (const message of await this.messages.getOfAnyRoom([...byTarget.keys()])) {
        const isHere = ({ roomId }: IncomingReaction) => !roomId || roomId === message.roomId;
        const received = (byTarget.get(message.eventId!) ?? []).filter((one) => isHere(one) && unstored.has(one));
        const added = await withoutRemovedReactions(this.db, message.roomId, received);
        byTarget.delete(message.eventId!);
        if (!added.length) continue;
        await this.messages.updateReactions(message.eventId!, added.reduce(addReaction, message.reactions ?? {}));
        await storeReactionTargets(this.db, added);
        const newest = added.findLast(({ emoji, eventId }) => !message.reactions?.[emoji]?.eventIds?.[eventId]);
        if (!newest) continue; // all were known
        const { emoji, senderAddress } = newest;
        const last = { emoji, senderAddress, timestamp: Date.now() };
        await this.rooms.updateLastMessageReaction(message.roomId, message.eventId!, last);
      }
      for (const [eventId, withoutMessage] of byTarget) {
        const changes = withoutMessage.map((reaction) => ({ reaction }));
        await this.pending.add(withoutMessage[0].roomId ?? "", eventId, changes);
      }
    });
  }

  /** Ignores an own vote if the user has changed it and the new one is still being sent. */
  async writeVote(vote: IncomingVote): Promise<void> {
    const { roomId, pollEventId, optionId, isMine } = vote;
    await this.db.changeMessages(async () => {
      const unsent = roomId && isMine ? await operationsOf(this.db, roomId, "vote_poll") : [];
      const isChanged = unsent.some(({ payload: to }) => to.pollEventId === pollEventId && to.optionId !== optionId);
      if (!isChanged) await this.changePoll(roomId, pollEventId, { vote }, (poll) => applyVoteToPollInfo(poll, vote));
    });
  }

  /** Only the sender of a poll can end it. */
  async writePollEnd(pollEventId: string, endedBy: string, roomId?: string): Promise<void> {
    await this.changePoll(roomId, pollEventId, { pollEnd: { pollEventId, endedBy } }, (poll, senderId) =>
      senderId === endedBy ? { ...poll, ended: true, endedBy } : poll,
    );
  }

  private async changePoll(
    roomId = "",
    pollEventId: string,
    event: PendingRelation,
    change: (poll: PollInfo, senderId: string) => PollInfo,
  ): Promise<void> {
    await this.db.changeMessages(async () => {
      const message = await this.messages.getByEventId(pollEventId);
      if (!message) return this.pending.add(roomId, pollEventId, [event]);
      if (roomId && message.roomId !== roomId) return;
      const updated = message.pollInfo && change(message.pollInfo, message.senderId);
      if (updated && updated !== message.pollInfo) await this.messages.updatePollInfo(pollEventId, updated);
    });
  }

  /** `id` is an event id, or the client id of an unsent message. For `mayBeRestored` see `softDelete`. */
  async delete(roomId: string, id: string, mayBeRestored = false): Promise<void> {
    await this.db.changeMessages(async () => {
      if (((await this.messages.getById(id))?.roomId ?? roomId) !== roomId) return;
      const message = await this.messages.softDelete(id, mayBeRestored);
      if (!message && (await this.removeReaction(roomId, id))) return;
      await this.messages.markReplyDeleted(id, roomId);
      const room = await this.rooms.getRoom(roomId);
      if (!message || room?.lastMessageEventId !== localMessageTimelineId(message)) return;
      if (message.eventId) return refreshLast(this.db, message.localId!);
      // an unsent message disappears without "message deleted"
      const last = await this.messages.getLastNonDeleted(roomId, room.clearedAtTs);
      if (last) await this.rooms.updateLastMessage(last, true);
      else await this.rooms.clearLastMessage(roomId);
    });
  }

  /** Resolves to false if the deleted event was no reaction. */
  private async removeReaction(roomId: string, eventId: string): Promise<boolean> {
    await this.pending.dropReaction(roomId, eventId);
    const targetId = await targetOf(this.db, roomId, eventId);
    const message = targetId ? await this.messages.getByEventId(targetId) : undefined;
    const left = message?.roomId === roomId && removeReactionEvent(message.reactions, eventId);
    if (!left) return false;
    await this.messages.updateReactions(message.eventId!, left);
    const last = lastReactionOf({ ...message, reactions: left });
    await this.rooms.updateLastMessageReaction(roomId, message.eventId!, last);
    return true;
  }
}
