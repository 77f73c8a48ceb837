/** The rows of the chat database beside `LocalRoom` and `LocalMessage`. Times are milliseconds since 1970. */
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
  /** Names what is sent together, and is to arrive in its order. */
  batchId?: string;
}

/** What each kind of outbox operation needs beside its room. */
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
  /** `reactionEventId`: the client id of its "send_reaction" while that is on its way. `eventId`: the message. */
  remove_reaction: { reactionEventId: string; eventId: string; emoji: string };
  send_poll: { question: string; options: string[] };
  /** `previous`: the vote that the server has. */
  vote_poll: { pollEventId: string; optionId: string; previous?: OwnVote };
  end_poll: { pollEventId: string };
  send_transfer: { txId: string; amount: number; from: string; to: string; message?: string };
}

export type OperationType = keyof OperationPayloads;

/** A kind with its payload. */
export type Operation = { [T in OperationType]: { type: T; payload: OperationPayloads[T] } }[OperationType];

/** Work that the outbox still has to do at the home server. */
export type PendingOp = Operation & {
  id?: number;
  roomId: string;
  /** "uploading": its file is on its way, or waits for that; the operation takes its room's turn afterwards. */
  status: "uploading" | "pending" | "syncing" | "failed";
  retries: number;
  maxRetries: number;
  createdAt: number;
  /** Of the message that it sends; also the Matrix transaction id. */
  clientId: string;
  /** 0: at once. */
  nextAttemptAt: number;
  lastAttemptAt?: number;
  /** No attempt has got as far as the server, or it has turned all away: it can't have the message. */
  isUnsent?: boolean;
  errorMessage?: string;
};

export interface SyncStateEntry {
  key: string;
  value: unknown;
}

/** An own file on its way to the home server. */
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

/** As it is stored: some browsers keep only what is in the file. */
export type StoredAttachment = Omit<Attachment, "localBlob"> & { localBlob: Blob | ArrayBuffer };

export interface DecryptionJob {
  id?: number;
  eventId: string;
  roomId: string;
  /** JSON text of the raw event. */
  encryptedBody: string;
  /** "sealed": its room is not in sight yet; "queued": first attempt to come; "waiting": failed before; "dead": given up. */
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
  /** The media's URL as the message carries it. */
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
