/** The records that the chat engine stores, the chat state keeps and the views show. Times are milliseconds since 1970. */

export type MessageType =
  "text" | "image" | "file" | "video" | "audio" | "system" | "poll" | "transfer" | "videoCircle" | "callLink";

/** Delivery state of an own message as shown. */
export type MessageStatus = "sending" | "sent" | "delivered" | "read" | "failed" | "cancelled";

/** Delivery state as stored. "delivered" and "read" come from older databases only. */
export type LocalStatus = "pending" | "syncing" | "synced" | "failed" | "cancelled" | "delivered" | "read";

type DecryptionStatus = "ok" | "pending" | "failed";

/** What a recipient needs to decrypt a file. */
export interface FileSecrets {
  /** The chain's height, or a fixed number in groups. The shared secrets of sender and recipients depend on it. */
  block: number;
  /** The file's key, encrypted for each recipient. */
  keys: string;
  /** Version of the encryption. */
  v: number;
}

export interface FileInfo {
  name: string;
  type: string;
  size: number;
  /** mxc, http(s), blob or data URL. */
  url: string;
  w?: number;
  h?: number;
  caption?: string;
  captionAbove?: boolean;
  /** Seconds. */
  duration?: number;
  /** Values from 0 to 1. */
  waveform?: number[];
  isVoice?: boolean;
  videoNote?: boolean;
  thumbnailUrl?: string;
  secrets?: FileSecrets;
}

export interface ReplyQuote {
  id: string;
  senderId: string;
  content: string;
  type: MessageType;
  deleted?: boolean;
}

export interface ForwardedFrom {
  senderId: string;
  senderName?: string;
}

export interface TransferInfo {
  txId: string;
  /** Coins. */
  amount: number;
  from: string;
  to: string;
  message?: string;
  /**
   * What this device has found on the chain, since a sender can claim any payment. "seen": nodes have the transaction, and
   * it pays this amount. "told": only one node says so, and others don't answer. "mined": it is in a block. "missing": there
   * is no such payment. Undefined until it is known.
   */
  proof?: "seen" | "told" | "mined" | "missing";
}

export interface PollInfo {
  question: string;
  options: { id: string; text: string }[];
  /** Option id to the addresses that chose it. */
  votes: Record<string, string[]>;
  /** Voter to the server time of the vote. */
  voteTimes?: Record<string, number>;
  myVote?: string;
  ended?: boolean;
  endedBy?: string;
}

export interface CallLinkInfo {
  url: string;
  label: string;
}

export interface CallInfo {
  /** After a lost connection, both sides end the call, and each sends a record with this id. */
  callId?: string;
  callType: "voice" | "video";
  missed: boolean;
  /** Seconds. */
  duration?: number;
}

export interface LinkPreview {
  url: string;
  siteName?: string;
  title?: string;
  description?: string;
  imageUrl?: string;
  imageWidth?: number;
  imageHeight?: number;
}

export interface ReactionSummary {
  count: number;
  /** Chain addresses. */
  users: string[];
  /** The sender of each reaction by its event id: the event that removes a reaction has only that id. */
  eventIds?: Record<string, string>;
  /** Event id of the user's own reaction; until the server has confirmed it, a temporary id that doesn't begin with "$". */
  myEventId?: string;
}

/** The keys are emoji. */
export type Reactions = Record<string, ReactionSummary>;

/** A system message: a localisation key and its parameters. */
export interface SystemMeta {
  template: string;
  senderAddr: string;
  targetAddr?: string;
  extra?: Record<string, string>;
}

export interface LastReaction {
  emoji: string;
  senderAddress: string;
  timestamp: number;
}

export type Membership = "join" | "invite" | "leave";
export type DeleteReason = "removed" | "left" | "kicked" | "banned";

/** A row of the table `rooms`. */
export interface LocalRoom {
  id: string;
  name: string;
  /** A URL, or "__halvora__:" and an address, meaning that user's profile picture. */
  avatar?: string;
  isGroup: boolean;
  /** Hex names of the joined members. */
  members: string[];
  invitedMembers?: string[];
  membership: Membership;
  unreadCount: number;
  updatedAt: number;
  syncedAt: number;
  /** Only for earlier versions, as is the next field. The gaps in the history are stored by `StoredHistory`. */
  hasMoreHistory: boolean;
  paginationToken: string | null;
  topic?: string;
  historyVisibility?: string | null;
  /**
   * The hex name of the other person in a conversation of two. It stays, whatever the server later reports about the room:
   * all further recipients need the user's consent.
   */
  peer?: string;
  /** Whether the user accepts further recipients in a conversation of two, by hex name. */
  readers?: Record<string, boolean>;
  /** The user has agreed that messages to this group are not encrypted. Deleted when the group is encrypted again. */
  isOpen?: true;
  /** The user has agreed to the same whenever the private group is too large to be encrypted. */
  isOpenWhenLarge?: true;
  /** The recipients that waiting messages need the user's consent for: hex names joined with commas, or "everybody". */
  newReaders?: string;
  /** The user has read received messages up to this time. */
  lastReadInboundTs: number;
  /** Other people have read the user's messages up to this time. */
  lastReadOutboundTs: number;
  /** The user has cleared the history up to this time: earlier messages are deleted, and not loaded again. */
  clearedAtTs?: number;
  /** When the account was invited or joined, if known. Earlier messages are not encrypted for it. */
  joinedAt?: number;
  /**
   * The time at which an unrecorded gap in the history may begin. Undefined if there is none: see `StoredHistory`. The name is
   * about joined messages, not about joining the room.
   */
  joinedUpTo?: number;
  isDeleted: boolean;
  deletedAt: number | null;
  deleteReason: DeleteReason | null;
  /** The user has deleted the chat with its messages up to this time. If the page closes too early, the next one deletes them. */
  deletedUpTo?: number;
  lastMessagePreview?: string | null;
  lastMessageTimestamp?: number | null;
  lastMessageSenderId?: string | null;
  lastMessageType?: MessageType | null;
  lastMessageEventId?: string | null;
  lastMessageLocalStatus?: LocalStatus | null;
  lastMessageDecryptionStatus?: "pending" | "failed";
  lastMessageReaction?: LastReaction | null;
  lastMessageCallInfo?: CallInfo;
  lastMessageSystemMeta?: SystemMeta;
}

/** Details of a message that the stored row and the view record have in common. */
export interface MessageDetails {
  replyTo?: ReplyQuote;
  forwardedFrom?: ForwardedFrom;
  transferInfo?: TransferInfo;
  pollInfo?: PollInfo;
  callLinkInfo?: CallLinkInfo;
  callInfo?: CallInfo;
  fileInfo?: FileInfo;
  linkPreview?: LinkPreview;
  reactions?: Reactions;
  systemMeta?: SystemMeta;
  edited?: boolean;
  /** 0 to 100 while an own file is uploaded. */
  uploadProgress?: number;
}

/** A row of the table `messages`. */
export interface LocalMessage extends MessageDetails {
  /** Assigned by the database. */
  localId?: number;
  /** null until the server has confirmed an own message. */
  eventId: string | null;
  /** Messages written here: the Matrix transaction id; others: "srv_" and the event id. */
  clientId: string;
  roomId: string;
  /** Chain address. */
  senderId: string;
  content: string;
  timestamp: number;
  type: MessageType;
  status: LocalStatus;
  version: number;
  /** The message is shown as deleted. Its content may come back if the server refuses the deletion. */
  softDeleted: boolean;
  deletedAt?: number;
  /** The content is deleted too. */
  deleted?: boolean;
  serverTs?: number;
  /** Set if a version that records every gap before a message has stored it: see `StoredHistory`. */
  isTraced?: true;
  localBlobUrl?: string;
  uploadPhase?: "encrypting" | "uploading" | "sending_event";
  lastEditTs?: number;
  /** The user's last edit could not be sent: this device shows it, other people still see the text before it. */
  editFailed?: true;
  /**
   * Texts of own edits whose events haven't arrived through the sync; the last one is displayed. The event of an
   * earlier one must not replace it when it arrives.
   */
  untoldEdits?: string[];
  /** Server time of the last of these edits. Older edits from another device don't replace it either. */
  typedAt?: number;
  /** JSON text of the raw event, kept while the body waits for decryption. */
  encryptedBody?: string;
  decryptionStatus: DecryptionStatus;
}

/** What the views show for one message. */
export interface DisplayMessage extends MessageDetails {
  /** Event id, or the client id until the server has confirmed the message. */
  id: string;
  /** Client id: stays the same when the server confirms. */
  _key?: string;
  roomId: string;
  senderId: string;
  content: string;
  timestamp: number;
  status: MessageStatus;
  type: MessageType;
  deleted?: boolean;
  decryptionStatus?: "pending" | "failed";
}

/** A message, or the content that another application or a post shares. */
export type Forwardable = Pick<DisplayMessage, "senderId" | "content" | "type"> & Partial<DisplayMessage>;

/** One entry of the room list. */
export interface DisplayRoom {
  id: string;
  name: string;
  avatar?: string;
  isGroup: boolean;
  members: string[];
  invitedMembers?: string[];
  membership: "join" | "invite";
  unreadCount: number;
  topic?: string;
  updatedAt: number;
  lastMessage?: DisplayMessage;
  lastMessageReaction?: LastReaction | null;
}

/** The content of a message that is not decrypted yet. */
export const ENCRYPTED_PLACEHOLDER = "[encrypted]";

/** What the account gives the chat engine to sign in with. */
export interface MatrixCredentials {
  username: string;
  password: string;
  address: string;
}

/** One of the twelve encryption key pairs of an account. */
export interface EncryptionKeyEntry {
  pair: { privateKey: Uint8Array; publicKey: Uint8Array };
  /** Hex of the compressed public key. */
  public: string;
  private: Uint8Array;
}

export interface HcryptoUser {
  userinfo: { id: string; keys: string[] };
  private: EncryptionKeyEntry[];
}
