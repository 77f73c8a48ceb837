import type { Room } from "matrix-js-sdk";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import type { HcryptoUser } from "#entities/chat/types";
import type { DecryptedTexts } from "./decryptedTexts";

/** A person's published encryption keys. */
export interface MemberKeys {
  /** Hex name of the chain address. */
  id: string;
  /** Compressed points in hex, as published. */
  keys: string[];
  /**
   * The profile on the chain. Its id determines the order of a message's participants. `k` has the keys as one text,
   * and is missing while the platform's proxies disagree about them.
   */
  source?: { id?: unknown; k?: string; deleted?: unknown; unconfirmed?: boolean; isSigned?: boolean };
}

/** A text encrypted for one recipient, in base64. Only the length of `nonce` matters. */
export interface EncryptedEntry {
  encrypted: string;
  nonce: string;
  /**
   * The sender's index among the participants. The others are the recipients, in the order of their entries. Earlier
   * versions store no index: then the version of the message determines the order.
   */
  place?: number;
}

/**
 * The order of a message's participants: the version of the message, which determines it, or their hex names in order.
 */
export type ParticipantOrder = number | readonly string[];

/** By the recipient's hex name. */
export type EncryptedEntries = Record<string, EncryptedEntry>;

/** The content of an encrypted "m.room.message": `version` marks the one-to-one form, `hash` the group form. */
export interface EncryptedContent extends Record<string, unknown> {
  msgtype: "m.encrypted";
  body: string;
  block: number;
  version?: number;
  hash?: string;
}

export interface DecryptedBody {
  body: string;
  msgtype: "m.text";
}

/** An event as the server sent it. Its content is not validated. */
export interface RawEvent {
  type?: string;
  event_id?: string;
  state_key?: string;
  /** Matrix user id or bare hex name. */
  sender?: string;
  content?: Record<string, any>;
}

export type RoomService = Pick<MatrixClientService, "getRoom" | "sendStateEvent" | "fetchAllEvents">;

export interface HcryptoHelpers {
  /** Must fail when the profiles can't be loaded, so that the known keys stay in use. */
  getUsersInfo(ids: string[], options: { forceUpdate: boolean }): Promise<MemberKeys[]>;
  isTetatetChat(room: Room): boolean;
  /** Hex names of people whose invitation to the room is not sent yet. */
  expectedMembers?(roomId: string): string[];
}

/** The state that the rooms of one signed-in account share. */
export interface CryptoSession {
  readonly user: HcryptoUser | null;
  /** The account's twelve private keys in hex. */
  readonly privateKeys: string[];
  readonly currentblock: { height: number };
  /** Call `getRoom` at each use, since the object changes with the home server. */
  readonly service: RoomService;
  readonly helpers: HcryptoHelpers | null;
  readonly texts: DecryptedTexts | null;
  onKeysLoaded?: (roomId: string) => void;
  /** Passes keys that were loaded for one room to the others. */
  shareKeys(users: readonly MemberKeys[]): void;
}
