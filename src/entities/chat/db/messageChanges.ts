/**
 * What happens to messages after they were written: edits, reactions, votes, deletions, late decryption. These events may
 * come before their message: then they wait for it. They count in their own room only: what somebody may do there says nothing
 * about messages elsewhere.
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

/** An event as the server sent it; the fields that tell what it changes. */
export interface RawEvent {
  event_id?: string;
  sender?: string;
  origin_server_ts?: number;
  content?: { "m.relates_to"?: { rel_type?: string; event_id?: string } };
}

export interface IncomingEdit {
  targetEventId: string;
  /** Only the message's own sender may edit it. */
  senderAddress: string;
  newContent: string;
  /** Server time of the edit. */
  editTs?: number;
  /** The raw edit event, while `newContent` is the placeholder for an undecrypted text. */
  encryptedRaw?: RawEvent;
}

export class MessageChanges extends RoomPreviews {
  private readonly early = new PendingRelations(this.db);
  /** Taken-back events, with the room in which that was said. */
  protected readonly redacted = new ExpiringMap<string>();

  /** To be called once these messages are stored. */
  protected async applyPendingRelations(messages: readonly { roomId: string; eventId: string }[]): Promise<void> {
    const roomIds = new Map(messages.map(({ eventId, roomId }) => [eventId, roomId]));
    // mostly there is none, and reading holds up nobody
    if (await this.early.isAnyFor([...roomIds.keys()]))
      await this.db.changeMessages(async () => {
        for (const change of await this.early.take([...roomIds.keys()])) {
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

  /** Those of a page of history are many, and one by one they would take longer than its messages. */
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
      const own: Edit[] = [];
      for (const edit of readable) {
        const message = byId.get(edit.targetEventId);
        if (!message) await this.early.add(roomId, edit.targetEventId, [{ edit }]);
        else if (message.senderId === edit.senderAddress && message.roomId === roomId) own.push({ ...edit, message });
      }
      const changed = await this.messages.edit(own);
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

  /** Stores what an event of the decryption queue says. False while it has no row; an edit waits for its message. */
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
   * Stores what was found out of a transaction that messages tell of. It counts for the first of them that `judge` finds true,
   * also where that was deleted since: the same coins can't be shown twice.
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
      const unknown = await newReactionsAmong(this.db, reactions);
      for (const message of await this.messages.getOfAnyRoom([...byTarget.keys()])) {
        const isHere = ({ roomId }: IncomingReaction) => !roomId || roomId === message.roomId;
        const given = (byTarget.get(message.eventId!) ?? []).filter((one) => isHere(one) && unknown.has(one));
        const added = await withoutRemovedReactions(this.db, message.roomId, given);
        byTarget.delete(message.eventId!);
        if (!added.length) continue;
        await this.messages.updateReactions(message.eventId!, added.reduce(addReaction, message.reactions ?? {}));
        await storeReactionTargets(this.db, added);
        const newest = added.findLast(({ emoji, eventId }) => !message.reactions?.[emoji]?.eventIds?.[eventId]);
        if (!newest) continue; // they may come again
        const { emoji, senderAddress } = newest;
        const last = { emoji, senderAddress, timestamp: Date.now() };
        await this.rooms.updateLastMessageReaction(message.roomId, message.eventId!, last);
      }
      for (const [eventId, early] of byTarget) {
        const changes = early.map((reaction) => ({ reaction }));
        await this.early.add(early[0].roomId ?? "", eventId, changes);
      }
    });
  }

  /** An own vote is not shown again once another one is on its way to the server. */
  async writeVote(vote: IncomingVote): Promise<void> {
    const { roomId, pollEventId, optionId, isMine } = vote;
    await this.db.changeMessages(async () => {
      const unsent = roomId && isMine ? await operationsOf(this.db, roomId, "vote_poll") : [];
      const isChanged = unsent.some(({ payload: to }) => to.pollEventId === pollEventId && to.optionId !== optionId);
      if (!isChanged) await this.changePoll(roomId, pollEventId, { vote }, (poll) => applyVoteToPollInfo(poll, vote));
    });
  }

  /** Only who asked can end a poll. */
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
      if (!message) return this.early.add(roomId, pollEventId, [event]);
      if (roomId && message.roomId !== roomId) return;
      const updated = message.pollInfo && change(message.pollInfo, message.senderId);
      if (updated && updated !== message.pollInfo) await this.messages.updatePollInfo(pollEventId, updated);
    });
  }

  /** `id`: an event id, or the client id of an own message that is not sent yet. For `mayComeBack` see `softDelete`. */
  async delete(roomId: string, id: string, mayComeBack = false): Promise<void> {
    await this.db.changeMessages(async () => {
      if (((await this.messages.getById(id))?.roomId ?? roomId) !== roomId) return;
      const message = await this.messages.softDelete(id, mayComeBack);
      if (!message && (await this.removeReaction(roomId, id))) return;
      await this.messages.markReplyDeleted(id, roomId);
      const room = await this.rooms.getRoom(roomId);
      if (!message || room?.lastMessageEventId !== localMessageTimelineId(message)) return;
      if (message.eventId) return refreshLast(this.db, message.localId!);
      // Never sent, it leaves no trace in the conversation.
      const last = await this.messages.getLastNonDeleted(roomId, room.clearedAtTs);
      if (last) await this.rooms.updateLastMessage(last, true);
      else await this.rooms.clearLastMessage(roomId);
    });
  }

  /** Whether the deleted event was a reaction. */
  private async removeReaction(roomId: string, eventId: string): Promise<boolean> {
    await this.early.dropReaction(roomId, eventId);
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
