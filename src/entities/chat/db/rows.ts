/** The rows of the chat database, except `LocalRoom` and `LocalMessage`. Times are milliseconds since 1970. */
import type { FileSecrets, ForwardedFrom } from "#entities/chat/types";

export interface LocalUser {
  address: string;
  /** Empty when none is stored. */
  name: string;
  about?: string;
  image?: string;
  updatedAt: number;
  syncedAt: number;
  /** The name that the user gave this contact. */
  localAlias?: string;
  aliasUpdatedAt?: number;
}

interface OwnVote {
  optionId: string;
  votedAt?: number;
}

interface Batched {
  /** Messages with the same id are sent together, and have to arrive in order. */
  batchId?: string;
}

/** The payload of each type of outbox operation. */
export interface OperationPayloads {
  send_message: Batched & {
    content: string;
    replyToEventId?: string;
    forwardedFrom?: ForwardedFrom;
    noPreview?: boolean;
  };
  send_file: Batched & {
    attachmentId: number;
    fileName: string;
    mimeType: string;
    msgtype: "m.file" | "m.image" | "m.audio" | "m.video";
    body?: string;
    eventInfo?: Record<string, unknown>;
    eventExtras?: Record<string, unknown>;
    forwardedFrom?: ForwardedFrom;
  };
  edit_message: { eventId: string; newContent: string };
  delete_message: { eventId: string; reason?: string; editIds?: string[] };
  send_reaction: { eventId: string; emoji: string };
  /**
   * `eventId` is the message's. `reactionEventId` is the client id of the "send_reaction" until the server has the reaction.
   */
  remove_reaction: { reactionEventId: string; eventId: string; emoji: string };
  send_poll: { question: string; options: string[] };
  /** `previous` is the vote that the server has. */
  vote_poll: { pollEventId: string; optionId: string; previous?: OwnVote };
  end_poll: { pollEventId: string };
  send_transfer: { txId: string; amount: number; from: string; to: string; message?: string };
}

export type OperationType = keyof OperationPayloads;

/** An operation's type with its payload. */
export type Operation = { [T in OperationType]: { type: T; payload: OperationPayloads[T] } }[OperationType];

/** An operation that the outbox still has to carry out at the home server. */
export type PendingOp = Operation & {
  id?: number;
  roomId: string;
  /** "uploading": the file is uploaded first, and the operation is queued in its room afterwards. "syncing": in progress. */
  status: "uploading" | "pending" | "syncing" | "failed";
  retries: number;
  maxRetries: number;
  createdAt: number;
  /** The client id of the message to send. It is also the Matrix transaction id. */
  clientId: string;
  /** 0 means now. */
  nextAttemptAt: number;
  lastAttemptAt?: number;
  /** The server can't have the message: no attempt has reached it, or it has rejected them all. */
  isUnsent?: boolean;
  errorMessage?: string;
};

/** Any small record, found by its key, such as the gaps in the history of a room. */
export interface SyncStateEntry {
  key: string;
  value: unknown;
}

/** The file of an own message until that is sent. */
export interface Attachment {
  id?: number;
  messageLocalId: number;
  fileName: string;
  mimeType: string;
  size: number;
  localBlob: Blob;
  status: "local" | "uploading" | "uploaded";
  encryptionSecrets?: FileSecrets;
  remoteUrl?: string;
}

/** Some browsers can't store a Blob, only its content. */
export type StoredAttachment = Omit<Attachment, "localBlob"> & { localBlob: Blob | ArrayBuffer };

export interface DecryptionJob {
  id?: number;
  eventId: string;
  roomId: string;
  /** JSON text of the raw event. */
  encryptedBody: string;
  /** "sealed": deferred until its room is shown; "queued": not tried yet; "waiting": to be retried; "dead": given up. */
  status: "sealed" | "queued" | "waiting" | "processing" | "dead";
  attempts: number;
  nextAttemptAt: number;
  createdAt: number;
  lastError?: string;
}

export interface SearchCacheEntry {
  query: string;
  results: unknown;
  expiresAt: number;
}

export interface MediaCacheEntry {
  /** The key: see `mediaCacheKey` and `thumbnailKey`. */
  mxc: string;
  size: number;
  mime: string;
  accessedAt: number;
  createdAt: number;
  roomId: string;
  category: "media" | "voice" | "file";
  fileName: string;
}

export interface CallProvider {
  id?: number;
  label: string;
  urlTemplate: string;
}
