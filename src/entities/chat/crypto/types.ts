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
   * The profile on the chain. Its id orders the participants of a message, alike for all of them; `k` is missing while
   * the servers differ.
   */
  source?: { id?: unknown; k?: string; deleted?: unknown; unconfirmed?: boolean; isSigned?: boolean };
}

/** A text sealed for one recipient, in base64. Of `nonce` only the length matters. */
export interface SealedText {
  encrypted: string;
  nonce: string;
  /**
   * Those who take part stand as in this record, and the sender comes after so many of them. Earlier versions order
   * them by number.
   */
  place?: number;
}

/** How those who take part are ordered: as the version of a message has it, or as it tells itself. */
export type ParticipantOrder = number | readonly string[];

/** Hex name of the recipient to what is sealed for them. */
export type SealedTexts = Record<string, SealedText>;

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

/** An event as the server sent it: nothing in its content is certain. */
export interface RawEvent {
  type?: string;
  event_id?: string;
  state_key?: string;
  /** Matrix user id or bare hex name. */
  sender?: string;
  content?: Record<string, any>; // foreign data, checked where it is read
}

/** What encryption asks of the Matrix client service. */
export type RoomService = Pick<MatrixClientService, "getRoom" | "sendStateEvent" | "eventsFrom">;

export interface HcryptoHelpers {
  /** Must fail when profiles cannot be read; the keys known so far stay in use then. */
  getUsersInfo(ids: string[], options: { forceUpdate: boolean }): Promise<MemberKeys[]>;
  isTetatetChat(room: Room): boolean;
  /** Hex names of those whose invitations to the room are still to go out. */
  expectedMembers?(roomId: string): string[];
}

/** What the rooms of one signed-in account share. */
export interface CryptoSession {
  readonly user: HcryptoUser | null;
  /** The account's twelve private keys in hex. */
  readonly privateKeys: string[];
  readonly currentblock: { height: number };
  /** Ask for a room at each use: it is another object after a change of home server. */
  readonly service: RoomService;
  readonly helpers: HcryptoHelpers | null;
  readonly texts: DecryptedTexts | null;
  onKeysLoaded?: (roomId: string) => void;
  /** Hands keys that have been loaded for one room to the others. */
  spreadKeys(users: readonly MemberKeys[]): void;
}
