/**
 * What happens to messages after they were written: edits, reactions, votes, deletions, late decryption. These events may
 * come before their message, which can take long to decrypt: they wait for it a while.
 */
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { ENCRYPTED_PLACEHOLDER, type LocalMessage } from "#entities/chat/types";
import { addDecryptionJobs } from "./decryptionJobs";
import { awaitsDecryption, isDeletedMessage, localMessageTimelineId } from "./displayMessage";
import { withoutEditMark } from "./editBody";
import { readMessageText } from "./messageText";
import { RoomPreviews } from "./roomPreviews";
import { Stash } from "./stash";
import { addReaction, applyVoteToPollInfo, type IncomingReaction } from "./votesAndReactions";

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

export interface IncomingReceipt {
  eventId: string;
  readerAddress: string;
  roomId: string;
  timestamp: number;
}

interface WaitingPollUpdates {
  votes: Map<string, { optionId: string; isMine: boolean }>;
  endedBy: Set<string>;
}

export class MessageChanges extends RoomPreviews {
  /** By message, then by who edited: whose message it is shows only later. */
  private readonly waitingEdits = new Stash<Map<string, IncomingEdit>>();
  private readonly waitingReactions = new Stash<IncomingReaction[]>();
  private readonly waitingPollUpdates = new Stash<WaitingPollUpdates>();
  protected readonly redacted = new Stash<true>();

  /** To be called once the message is stored. */
  protected async applyWaiting(roomId: string, eventId: string): Promise<void> {
    for (const edit of this.waitingEdits.take(eventId)?.values() ?? []) await this.writeEdit(roomId, edit);
    const reactions = this.waitingReactions.take(eventId);
    if (reactions) await this.addReactions(reactions);
    const poll = this.waitingPollUpdates.take(eventId);
    for (const [voter, { optionId, isMine }] of poll?.votes ?? []) {
      await this.writePollVote(eventId, voter, optionId, isMine);
    }
    for (const address of poll?.endedBy ?? []) await this.writePollEnd(eventId, address);
    if (this.redacted.get(eventId)) await this.delete(roomId, eventId);
  }

  async writeEdit(roomId: string, edit: IncomingEdit): Promise<void> {
    const { targetEventId, senderAddress, newContent, editTs, encryptedRaw } = edit;
    // The message keeps its readable text until the edit can be read too.
    if (newContent === ENCRYPTED_PLACEHOLDER) return this.queueEdit(roomId, encryptedRaw);
    const isStored = await this.db.changeMessages(async () => {
      const message = await this.messages.getByEventId(targetEventId);
      if (message?.senderId !== senderAddress) return !!message;
      const isApplied = await this.messages.editLocal(targetEventId, newContent, editTs);
      if (isApplied) await this.refreshPreview({ ...message, content: newContent, decryptionStatus: "ok" });
      return true;
    });
    if (isStored) return;
    const waiting = this.waitingEdits.take(targetEventId) ?? new Map<string, IncomingEdit>();
    if ((editTs ?? 0) >= (waiting.get(senderAddress)?.editTs ?? 0)) waiting.set(senderAddress, edit);
    this.waitingEdits.put(targetEventId, waiting);
  }

  private async queueEdit(roomId: string, raw?: RawEvent): Promise<void> {
    if (!raw?.event_id) return;
    const job = { eventId: raw.event_id, roomId, encryptedBody: JSON.stringify(raw) };
    await this.db.transaction("rw", this.db.decryptionQueue, () => addDecryptionJobs(this.db, [job]));
  }

  /** The room list, when it shows this message. */
  private async refreshPreview(message: LocalMessage): Promise<void> {
    const room = await this.rooms.getRoom(message.roomId);
    if (room?.lastMessageEventId === localMessageTimelineId(message)) await this.updateRoomPreview(message);
  }

  /** Stores what an event of the decryption queue says. False while its message is not stored. */
  async writeDecrypted(roomId: string, raw: RawEvent, body: string): Promise<boolean> {
    const eventId = raw.event_id ?? "";
    const relation = raw.content?.["m.relates_to"];
    if (relation?.rel_type === "m.replace" && relation.event_id) {
      if (!(await this.messages.getByEventId(relation.event_id))) return false;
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
      await this.messages.fillPlaceholder(message, details);
      if (isWaiting) await this.refreshPreview({ ...message, ...details, decryptionStatus: "ok" });
      return true;
    });
  }

  protected async addReactions(reactions: readonly IncomingReaction[]): Promise<void> {
    const byTarget = new Map<string, IncomingReaction[]>();
    for (const reaction of reactions) {
      byTarget.set(reaction.targetEventId, [...(byTarget.get(reaction.targetEventId) ?? []), reaction]);
    }
    await this.db.changeMessages(async () => {
      for (const message of await this.messages.getByEventIds([...byTarget.keys()])) {
        const added = byTarget.get(message.eventId!) ?? [];
        byTarget.delete(message.eventId!);
        await this.messages.updateReactions(message.eventId!, added.reduce(addReaction, message.reactions ?? {}));
        const room = await this.rooms.getRoom(message.roomId);
        if (room?.lastMessageEventId !== message.eventId) continue;
        const { emoji, senderAddress } = added.at(-1)!;
        await this.rooms.updateLastMessageReaction(room.id, { emoji, senderAddress, timestamp: Date.now() });
      }
    });
    for (const [eventId, early] of byTarget) {
      this.waitingReactions.put(eventId, [...(this.waitingReactions.take(eventId) ?? []), ...early]);
    }
  }

  async writePollVote(pollEventId: string, voterAddress: string, optionId: string, isMine: boolean): Promise<void> {
    const isStored = await this.db.changeMessages(async () => {
      const pollInfo = (await this.messages.getByEventId(pollEventId))?.pollInfo;
      if (!pollInfo) return false;
      const updated = applyVoteToPollInfo(pollInfo, voterAddress, optionId, isMine);
      if (updated !== pollInfo) await this.messages.updatePollInfo(pollEventId, updated);
      return true;
    });
    if (!isStored) this.pollUpdatesFor(pollEventId).votes.set(voterAddress, { optionId, isMine });
  }

  /** Only who asked can end a poll. */
  async writePollEnd(pollEventId: string, endedByAddress: string): Promise<void> {
    const isStored = await this.db.changeMessages(async () => {
      const poll = await this.messages.getByEventId(pollEventId);
      if (!poll?.pollInfo) return false;
      const ended = { ...poll.pollInfo, ended: true, endedBy: endedByAddress };
      if (poll.senderId === endedByAddress) await this.messages.updatePollInfo(pollEventId, ended);
      return true;
    });
    if (!isStored) this.pollUpdatesFor(pollEventId).endedBy.add(endedByAddress);
  }

  private pollUpdatesFor(pollEventId: string): WaitingPollUpdates {
    const updates = this.waitingPollUpdates.take(pollEventId) ?? { votes: new Map(), endedBy: new Set() };
    this.waitingPollUpdates.put(pollEventId, updates);
    return updates;
  }

  /** `id`: an event id, or the client id of an own message that is not sent yet. */
  protected async delete(roomId: string, id: string): Promise<void> {
    await this.db.changeMessages(async () => {
      const message = await this.messages.softDelete(id);
      await this.messages.markReplyDeleted(id, roomId);
      const room = await this.rooms.getRoom(roomId);
      if (!message || room?.lastMessageEventId !== localMessageTimelineId(message)) return;
      if (message.eventId) return this.rooms.markLastMessageDeleted(roomId);
      // Never sent, it leaves no trace in the conversation.
      const last = await this.messages.getLastNonDeleted(roomId, room.clearedAtTs);
      if (last) await this.updateRoomPreview(last, true);
      else await this.rooms.clearLastMessage(roomId);
    });
  }

  /** Own messages up to that time are read. */
  async writeReceipt({ roomId, timestamp }: IncomingReceipt): Promise<void> {
    await this.rooms.updateOutboundWatermark(roomId, timestamp);
  }

  async clearUnread(roomId: string): Promise<void> {
    await this.rooms.setUnreadCount(roomId, 0);
  }
}
