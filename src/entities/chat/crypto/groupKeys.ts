import { md5 } from "@noble/hashes/legacy.js";
import { bytesToHex, hexToBytes, utf8ToBytes } from "@noble/hashes/utils.js";
import { accountHexId, matrixId } from "#entities/chat/identifiers";
import { deriveOwnSecret } from "./encryptedRecords";
import { decryptBytes, deriveFileKey, numbersInKey } from "./fileCipher";
import type { PairwiseCipher, Recipients } from "./pairwiseCipher";
import { cryptoTrace } from "./trace";
import type { CryptoSession, MemberKeys, RawEvent } from "./types";

/**
 * Existing clients require this type. Matrix's own encryption, which is off, uses it with an empty state key; a group key
 * has that of `stateKey`.
 */
const EVENT_TYPE = "m.room.encryption";

/**
 * With more recipients, the key text is shorter, since the event could be too large for the server: see `numbersInKey`.
 * Up to this number, devices with an earlier version derive the same key for the account.
 */
const MAX_LONG_KEY_RECIPIENTS = 92;

/** A sender's key for one set of members. */
export interface CommonKey {
  /** Identifies the set of members. Each sender has its own hash for it. */
  hash: string;
  block: number;
  key: CryptoKey;
}

interface PublishedKey {
  content: Record<string, unknown>;
  key: CommonKey;
}

/**
 * The keys for the texts of a group ("sender keys"). Each sender publishes one for each set of members, as a state event
 * that contains it encrypted for each of them. The same members with the same public keys always get the same one.
 * Decrypted keys are cached, since decrypting and deriving them takes milliseconds.
 */
export class GroupKeys {
  /** By event id, since a key event can be replaced. */
  readonly #decrypted = new Map<string, Promise<CommonKey>>();
  /** For key events of the account: the revision of the members' keys with which they were last decrypted. */
  readonly #verifiedRevisions = new Map<string, number>();
  /**
   * By hash: key events that the account has sent and the sync has not returned yet. `replaces` is the id of the state
   * event that each of them replaces.
   */
  readonly #unsynced = new Map<string, { event: RawEvent; replaces?: string }>();
  readonly #publishing = new Map<string, Promise<CommonKey>>();
  /** By the id of a current key event: all key events that its sender had sent until then. */
  readonly #senderHistories = new Map<string, Promise<RawEvent[]>>();
  /** By sender: the last request for their key events. */
  readonly #lastRequests = new Map<string, Promise<RawEvent[]>>();

  constructor(
    private readonly roomId: string,
    private readonly session: CryptoSession,
    private readonly cipher: PairwiseCipher,
  ) {}

  /** Decrypts a text with the key that its `hash` names. */
  async decrypt(sender: string, hash: string, body: string): Promise<string> {
    const data = hexToBytes(body) as Uint8Array<ArrayBuffer>;
    let failure: unknown;
    for await (const event of this.#keyEvents(sender, hash)) {
      try {
        return await decryptText(data, await this.#decryptKey(event));
      } catch (error) {
        failure ??= error;
        // older key events are for the same members and fail for the same reason: not encrypted for this account, or
        // keys missing
        if (["emptyforme", "emptykey"].includes((error as Error).message)) break;
      }
    }
    if (failure) throw failure;
    cryptoTrace("decrypt:group:no-common-key", { roomId: this.roomId, hash, sender });
    throw new Error(`No common key event found for hash=${hash}`);
  }

  /**
   * A sender's key events with this hash, the newest first. There can be several: other members may have overwritten
   * the state event, and two devices of the sender may have published different keys at once.
   */
  async *#keyEvents(sender: string, hash: string): AsyncGenerator<RawEvent> {
    const current = this.#stateEvent(sender, hash);
    if (!current) return;
    const id = current.event_id!;
    if (isFrom(sender, current)) yield current;
    const isEarlier = (event: RawEvent) => event.event_id !== id && event.state_key === stateKey(sender, hash);
    yield* (await this.#historyOf(sender, id)).filter(isEarlier);
  }

  /**
   * The sender's key events up to the event `id`. One request serves all hashes of the sender, since it may return
   * megabytes.
   */
  #historyOf(sender: string, id: string): Promise<RawEvent[]> {
    const known = this.#senderHistories.get(id);
    if (known) return known;
    const last = this.#lastRequests.get(sender)?.catch(() => []) ?? Promise.resolve([]);
    const history = last.then((events) =>
      events.some(({ event_id }) => event_id === id) ? events : this.#fetchKeyEvents(sender),
    );
    this.#lastRequests.set(sender, history);
    this.#senderHistories.set(id, history);
    history.catch(() => this.#senderHistories.delete(id));
    return history;
  }

  async #fetchKeyEvents(sender: string): Promise<RawEvent[]> {
    const events: RawEvent[] = [];
    const filter = { sender: matrixId(sender), type: EVENT_TYPE };
    for await (const event of this.session.service.fetchAllEvents(this.roomId, filter))
      if (isFrom(sender, event)) events.push(event);
    return events;
  }

  #decryptKey(event: RawEvent): Promise<CommonKey> {
    const id = event.event_id!;
    let decrypted = this.#decrypted.get(id);
    if (!decrypted) {
      decrypted = this.cipher.decryptKey(event).then(async (keyText) => {
        const { hash, block } = event.content!;
        return { hash, block, key: await deriveFileKey(keyText) };
      });
      this.#decrypted.set(id, decrypted);
      decrypted.catch(() => this.#decrypted.delete(id));
    }
    return decrypted;
  }

  /** Hex names of the people who can decrypt the account's texts with this hash. */
  async recipientsOf(hash: string): Promise<string[] | undefined> {
    for await (const { content } of this.#keyEvents(this.cipher.myId, hash))
      if (content?.keys) return this.cipher.recipientsOf(content); // a redacted event has none
    return undefined;
  }

  /**
   * The account's key for the current members, or for an edit with the recipients `originalIds`. Publishes a new key if
   * needed.
   */
  async ownKey(originalIds?: readonly string[]): Promise<CommonKey> {
    const me = this.cipher.myId;
    const recipients = await this.#recipients(originalIds);
    const hash = groupHash(recipients.users, me);
    const event = this.#stateEvent(me, hash);
    const current = event && isFrom(me, event) && (await this.#decryptIfFor(recipients, event));
    if (current) return current.key;
    let publication = this.#publishing.get(hash);
    if (!publication) {
      publication = this.#publish(hash, recipients).finally(() => this.#publishing.delete(hash));
      this.#publishing.set(hash, publication);
    }
    const key = await publication;
    // the members may have changed meanwhile
    return hash === groupHash((await this.#recipients(originalIds)).users, me) ? key : await this.ownKey(originalIds);
  }

  async #recipients(originalIds?: readonly string[]): Promise<Recipients> {
    const room = this.session.service.getRoom(this.roomId);
    if (!room) throw new Error("Room is not known to the client");
    return await this.cipher.recipients(room, originalIds);
  }

  /**
   * Decrypts a key event of the account if exactly these recipients can do so, too. They can't if one of them has
   * published other keys since.
   */
  async #decryptIfFor({ users }: Recipients, event: RawEvent): Promise<PublishedKey | undefined> {
    const content = event.content!;
    try {
      const ids = new Set([this.cipher.myId, ...this.cipher.recipientsOf(content)]);
      if (ids.size !== users.length || !users.every(({ id }) => ids.has(id))) return undefined;
      const { revision } = this.cipher.members;
      if (this.#verifiedRevisions.get(event.event_id!) !== revision) await this.cipher.decryptKey(event);
      this.#verifiedRevisions.set(event.event_id!, revision);
      return { content, key: await this.#decryptKey(event) };
    } catch {
      return undefined;
    }
  }

  async #publish(hash: string, recipients: Recipients): Promise<CommonKey> {
    const me = this.cipher.myId;
    const replaces = this.#syncedEvent(me, hash)?.event_id;
    const { content, key } = (await this.#formerKey(hash, recipients)) ?? (await this.#newKey(hash, recipients));
    const { service } = this.session;
    const { event_id } = await service.sendStateEvent(this.roomId, EVENT_TYPE, content, stateKey(me, hash));
    this.#unsynced.set(hash, { event: { event_id, sender: me, content }, replaces });
    return key;
  }

  /** An earlier key for the same members, whose event another member has overwritten. Older texts still need it. */
  async #formerKey(hash: string, recipients: Recipients): Promise<PublishedKey | undefined> {
    for await (const event of this.#keyEvents(this.cipher.myId, hash)) {
      const former = await this.#decryptIfFor(recipients, event);
      if (former) return former;
    }
    return undefined;
  }

  async #newKey(hash: string, recipients: Recipients): Promise<PublishedKey> {
    const { users, block, version } = recipients;
    const keyText = groupKeyText(this.session.privateKeys, this.roomId, users);
    const content = { hash, keys: await this.cipher.encrypt(keyText, recipients), block, version };
    return { content, key: { hash, block, key: await deriveFileKey(keyText) } };
  }

  /** The current state event under the sender's name and this hash. Another member may have overwritten the sender's. */
  #stateEvent(sender: string, hash: string): RawEvent | undefined {
    const synced = this.#syncedEvent(sender, hash);
    const unsynced = sender === this.cipher.myId ? this.#unsynced.get(hash) : undefined;
    return unsynced && synced?.event_id === unsynced.replaces ? unsynced.event : synced;
  }

  #syncedEvent(sender: string, hash: string): RawEvent | undefined {
    const room = this.session.service.getRoom(this.roomId);
    return room?.currentState.getStateEvents(EVENT_TYPE, stateKey(sender, hash))?.event;
  }
}

const isFrom = (sender: string, event: RawEvent) => accountHexId(event.sender ?? "") === sender;

async function decryptText(data: BufferSource, { key }: CommonKey): Promise<string> {
  // A wrong key may pass the cipher's padding check, but hardly this one.
  return new TextDecoder("utf-8", { fatal: true }).decode(await decryptBytes(data, key));
}

/**
 * Derived from the account's private keys, so that all of its devices publish the same key, even at the same moment.
 * The members and their public keys are included, so that a member with new keys gets a new group key.
 */
function groupKeyText(privateKeys: string[], roomId: string, users: MemberKeys[]): string {
  const members = users.map(({ id, keys }) => [id, keys]);
  const length = numbersInKey(users.length, MAX_LONG_KEY_RECIPIENTS) * Uint32Array.BYTES_PER_ELEMENT;
  const bytes = deriveOwnSecret(privateKeys, ["group key", roomId, members], length);
  return new Uint32Array(bytes.slice().buffer).join();
}

const stateKey = (sender: string, hash: string) => `hcrypto.${sender}.${hash}`;

function groupHash(users: MemberKeys[], myId: string): string {
  const others = users.map(({ id }) => id).filter((id) => id !== myId);
  return bytesToHex(md5(utf8ToBytes(`${others.join("")}_v13_2`)));
}
