/** Joining what the home server delivers with what is stored: every message once, however often and by which way it comes. */
import { Dexie } from "dexie";
import { ENCRYPTED_PLACEHOLDER, type FileInfo, type LocalMessage } from "#entities/chat/types";
import { addDecryptionJobs } from "./decryptionJobs";
import { isDeletedMessage } from "./displayMessage";
import { refreshLast } from "./lastMessage";
import { dropWorkFor } from "./messageRemoval";
import { OwnMessages, WITHOUT_TRACE } from "./ownMessages";
import { isToMove, placeAsServer } from "./serverOrder";

/** "duplicate": nothing was written. */
export type MergeOutcome = "duplicate" | "updated" | "inserted";

/** Client ids of messages that this device did not send. */
export const FOREIGN_CLIENT_ID = "srv_";

const isUnconfirmed = ({ status }: LocalMessage) => /^(pending|syncing|failed|cancelled)$/.test(status);

const NOTHING_SAID = {
  content: "",
  encryptedBody: undefined,
  localBlobUrl: undefined,
  replyTo: undefined,
  forwardedFrom: undefined,
  fileInfo: undefined,
  linkPreview: undefined,
  pollInfo: undefined,
  callLinkInfo: undefined,
  reactions: undefined,
} satisfies Partial<LocalMessage>;

const isPlaceholder = (row: LocalMessage) => row.content === ENCRYPTED_PLACEHOLDER;

/** A message that comes again may be readable now, or deleted meanwhile. */
function hasNews(stored: LocalMessage, message: LocalMessage): boolean {
  const isInThisList = stored.localId === undefined;
  if (isInThisList || isDeletedMessage(stored)) return false;
  if (isDeletedMessage(message)) return true;
  return isPlaceholder(stored) && (!isPlaceholder(message) || (!!message.encryptedBody && !stored.encryptedBody));
}

/** The server's description of an own file, once it names a place that outlives the page. */
function preferServerFileInfo(own?: FileInfo, fromServer?: FileInfo): { fileInfo?: FileInfo } {
  const isBetter = /^(mxc|https?):\/\//.test(fromServer?.url ?? "") && /^(blob:|data:|$)/.test(own?.url ?? "");
  return isBetter ? { fileInfo: fromServer } : {};
}

export class ServerMessages extends OwnMessages {
  /** Merges a list in one transaction and gives the outcome for each. The `sealed` ones are not decrypted yet. */
  async bulkInsert(messages: readonly LocalMessage[], sealed?: ReadonlySet<string>): Promise<MergeOutcome[]> {
    return this.db.changeMessages(async () => {
      const byEventId = new Map((await this.getOfAnyRoom(messages.map(eventIdOf))).map((row) => [row.eventId!, row]));
      const byClientId = new Map((await this.getOwn(messages)).map((row) => [row.clientId, row]));
      const added: LocalMessage[] = [];
      const outcomes: MergeOutcome[] = [];
      const times = new Map<number, number>();
      const untraced = [...byEventId.values()].filter(({ isTraced }) => !isTraced).map(({ localId }) => localId!);
      for (const message of messages) {
        const own = byClientId.get(message.clientId);
        const known = byEventId.get(eventIdOf(message));
        const stored = own ?? known;
        if (own?.eventId && own.eventId !== message.eventId) {
          if (!isDeletedMessage(message)) await this.queueRedaction(message.roomId, eventIdOf(message), WITHOUT_TRACE);
          outcomes.push("duplicate");
          continue;
        } else if (own && (!own.eventId || isUnconfirmed(own))) {
          outcomes.push(await this.joinOwn(own, message));
          own.eventId = message.eventId;
        } else if (known) {
          // Dexie forgets the transaction after a hundred awaits that asked nothing of the database
          outcomes.push(hasNews(known, message) ? await this.refresh(known, message) : "duplicate");
        } else {
          // Not written here, perhaps in a tab with a database of its own: that one takes back what got out twice.
          added.push({ ...message, clientId: FOREIGN_CLIENT_ID + message.eventId });
          outcomes.push("inserted");
        }
        if (!known) byEventId.set(eventIdOf(message), message);
        if (!stored?.localId || !isToMove(stored, message.timestamp)) continue;
        times.set(stored.localId, message.timestamp);
        outcomes[outcomes.length - 1] = "updated";
      }
      if (times.size) await placeAsServer(this.db, times);
      if (untraced.length) await this.db.messages.where("localId").anyOf(untraced).modify({ isTraced: true });
      await this.emptyQuotesOfDeleted(added);
      await this.db.messages.bulkAdd(added);
      await addDecryptionJobs(this.db, added, sealed);
      return outcomes;
    });
  }

  private async getOwn(messages: readonly LocalMessage[]): Promise<LocalMessage[]> {
    const clientIds = messages.map(({ clientId }) => clientId).filter((id) => !id.startsWith(FOREIGN_CLIENT_ID));
    return clientIds.length ? this.db.messages.where("clientId").anyOf(clientIds).toArray() : [];
  }

  /** An own message comes back from the server. */
  private async joinOwn(own: LocalMessage, message: LocalMessage): Promise<MergeOutcome> {
    const changes: Partial<LocalMessage> = {
      serverTs: message.serverTs ?? message.timestamp,
      linkPreview: own.linkPreview ?? message.linkPreview,
      ...preferServerFileInfo(own.fileInfo, message.fileInfo),
    };
    // the outbox has the rest to do
    const isUploading = !!own.localBlobUrl && own.status !== "failed" && !isDeletedMessage(own);
    if (isUploading) await this.db.messages.update(own.localId!, { ...changes, eventId: message.eventId });
    else await this.confirm(own, eventIdOf(message), { ...changes, localBlobUrl: undefined });
    if (isDeletedMessage(message)) await this.softDelete(eventIdOf(message));
    return "updated";
  }

  private async refresh(stored: LocalMessage, message: LocalMessage): Promise<MergeOutcome> {
    if (isDeletedMessage(message)) {
      await this.softDelete(eventIdOf(message));
      return "updated";
    }
    if (!isPlaceholder(message)) {
      const { type, content, transferInfo, callLinkInfo, fileInfo } = message;
      await this.fillPlaceholder(stored, { type, content, transferInfo, callLinkInfo, fileInfo });
      return "updated";
    }
    const { encryptedBody } = message;
    await this.db.messages.update(stored.localId!, { encryptedBody, decryptionStatus: "pending" });
    await refreshLast(this.db, stored.localId!);
    await addDecryptionJobs(this.db, [{ ...stored, encryptedBody }]);
    return "duplicate";
  }

  /** Stores what an undecrypted message says, and ends its queueing. */
  async fillPlaceholder(stored: LocalMessage, details: Partial<LocalMessage>): Promise<void> {
    const readable = { ...details, decryptionStatus: "ok", encryptedBody: undefined } as const;
    await this.db.messages.update(stored.localId!, readable);
    await this.db.decryptionQueue.where("eventId").equals(eventIdOf(stored)).delete();
  }

  /**
   * Marks a message deleted, named by event id or, before the server has it, by client id; that one is not sent any more.
   * What it said goes too, unless it `mayComeBack`, since the server may refuse. Only the coins that it told of stay noted:
   * they can't be shown again. Returns its row as it was.
   */
  async softDelete(id: string, mayComeBack = false): Promise<LocalMessage | undefined> {
    return this.db.changeMessages(async () => {
      const message = await this.getById(id);
      if (!message) return undefined;
      const transferInfo = message.transferInfo && { ...message.transferInfo, message: undefined };
      const emptied = mayComeBack ? {} : { deleted: true, ...NOTHING_SAID, transferInfo };
      await this.db.messages.update(message.localId!, { softDeleted: true, deletedAt: Date.now(), ...emptied });
      await dropWorkFor(this.db, [message]);
      if (message.eventId) Dexie.ignoreTransaction(() => this.db.onForgotten?.(message.roomId, message));
      return message;
    });
  }
}

const eventIdOf = (message: LocalMessage) => message.eventId!;
