import { md5 } from "@noble/hashes/legacy.js";
import { bytesToHex, hexToBytes, utf8ToBytes } from "@noble/hashes/utils.js";
import { accountHexId, matrixId } from "#entities/chat/identifiers";
import { decryptBytes, deriveFileKey, numbersInKey } from "./fileCipher";
import type { Recipients, PairwiseCipher } from "./pairwiseCipher";
import { deriveOwnSecret } from "./encryptedRecords";
import { cryptoTrace } from "./trace";
import type { CryptoSession, MemberKeys, RawEvent } from "./types";

const EVENT_TYPE = "m.room.encryption";

/**
 * For more readers, a long key's event can be too large for the server, and earlier versions hardly write. Up to here all devices of an
 * account make the same key, whatever their versions.
 */
const MAX_LONG_KEYS = 92;

/** A sender's key for one set of members. */
export interface CommonKey {
  /** Names the set of members, as the sender sees it. */
  hash: string;
  block: number;
  key: CryptoKey;
}

interface PublishedKey {
  content: Record<string, unknown>;
  key: CommonKey;
}

/**
 * The keys that the members of a group publish, each their own for each set of members, in the room's state. Opened ones are
 * kept: both opening and deriving take milliseconds.
 */
export class GroupKeys {
  /** By event id, since a key can be replaced. */
  readonly #opened = new Map<string, Promise<CommonKey>>();
  /** Own ones by event id: with which revision of the members' keys they were last found to open. */
  readonly #fitting = new Map<string, number>();
  /** Own key events, by hash, that the sync has not brought yet; `replaces` is the event that they take the place of. */
  readonly #published = new Map<string, { event: RawEvent; replaces?: string }>();
  readonly #publications = new Map<string, Promise<CommonKey>>();
  /** What the sender had published before, by the id of the event that stands there now. */
  readonly #earlier = new Map<string, Promise<RawEvent[]>>();
  /** The last search for what a sender has published. */
  readonly #searches = new Map<string, Promise<RawEvent[]>>();

  constructor(
    private readonly roomId: string,
    private readonly session: CryptoSession,
    private readonly sealer: PairwiseCipher,
  ) {}

  /** Decrypts a text with the key that it names. */
  async decrypt(sender: string, hash: string, body: string): Promise<string> {
    const data = hexToBytes(body) as Uint8Array<ArrayBuffer>;
    let failure: unknown;
    for await (const event of this.#keyEvents(sender, hash)) {
      try {
        return await decryptText(data, await this.#open(event));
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
   * A sender's key events of one name, the newest first: others may have written under it, and one's devices may have
   * published two different keys at once.
   */
  async *#keyEvents(sender: string, hash: string): AsyncGenerator<RawEvent> {
    const current = this.#stateEvent(sender, hash);
    if (!current) return;
    const id = current.event_id!;
    if (isFrom(sender, current)) yield current;
    const isEarlier = (event: RawEvent) => event.event_id !== id && event.state_key === stateKey(sender, hash);
    yield* (await this.#publishedBy(sender, id)).filter(isEarlier);
  }

  /** All that a sender has published up to that event. One search is for all whose keys don't open: it may bring megabytes. */
  #publishedBy(sender: string, id: string): Promise<RawEvent[]> {
    const known = this.#earlier.get(id);
    if (known) return known;
    const last = this.#searches.get(sender)?.catch(() => []) ?? Promise.resolve([]);
    const found = last.then((events) =>
      events.some(({ event_id }) => event_id === id) ? events : this.#fetchKeyEvents(sender),
    );
    this.#searches.set(sender, found);
    this.#earlier.set(id, found);
    found.catch(() => this.#earlier.delete(id));
    return found;
  }

  async #fetchKeyEvents(sender: string): Promise<RawEvent[]> {
    const found: RawEvent[] = [];
    for await (const event of this.session.service.eventsFrom(matrixId(sender), this.roomId, EVENT_TYPE))
      if (isFrom(sender, event)) found.push(event);
    return found;
  }

  #open(event: RawEvent): Promise<CommonKey> {
    const id = event.event_id!;
    let opened = this.#opened.get(id);
    if (!opened) {
      opened = this.sealer.openKey(event).then(async (keyText) => {
        const { hash, block } = event.content!;
        return { hash, block, key: await deriveFileKey(keyText) };
      });
      this.#opened.set(id, opened);
      opened.catch(() => this.#opened.delete(id));
    }
    return opened;
  }

  /** Hex names of those who can read the own texts under that hash. */
  async recipientsOf(hash: string): Promise<string[] | undefined> {
    for await (const { content } of this.#keyEvents(this.sealer.myId, hash))
      if (content?.keys) return this.sealer.recipientsOf(content); // else it was redacted
    return undefined;
  }

  /** The own key for those who are in the room now, see `recipients`; publishes one when there is none that opens. */
  async own(named?: readonly string[]): Promise<CommonKey> {
    const me = this.sealer.myId;
    const recipients = await this.#recipients(named);
    const hash = groupHash(recipients.users, me);
    const event = this.#stateEvent(me, hash);
    const known = event && isFrom(me, event) && (await this.#openFor(recipients, event));
    if (known) return known.key;
    let publication = this.#publications.get(hash);
    if (!publication) {
      publication = this.#publish(hash, recipients).finally(() => this.#publications.delete(hash));
      this.#publications.set(hash, publication);
    }
    const key = await publication;
    // that takes a while, and others may be in the room by then
    return hash === groupHash((await this.#recipients(named)).users, me) ? key : await this.own(named);
  }

  async #recipients(named?: readonly string[]): Promise<Recipients> {
    const room = this.session.service.getRoom(this.roomId);
    if (!room) throw new Error("Room is not known to the client");
    return await this.sealer.recipients(room, named);
  }

  /**
   * An own key with its event's content, if these people and nobody else can open it. Some may have published other
   * keys since.
   */
  async #openFor({ users }: Recipients, event: RawEvent): Promise<PublishedKey | undefined> {
    const content = event.content!;
    try {
      const readers = new Set([this.sealer.myId, ...this.sealer.recipientsOf(content)]);
      if (readers.size !== users.length || !users.every(({ id }) => readers.has(id))) return undefined;
      const { revision } = this.sealer.members;
      if (this.#fitting.get(event.event_id!) !== revision) await this.sealer.openKey(event);
      this.#fitting.set(event.event_id!, revision);
      return { content, key: await this.#open(event) };
    } catch {
      return undefined;
    }
  }

  async #publish(hash: string, recipients: Recipients): Promise<CommonKey> {
    const me = this.sealer.myId;
    const replaces = this.#syncedEvent(me, hash)?.event_id;
    const { content, key } = (await this.#formerKey(hash, recipients)) ?? (await this.#newKey(hash, recipients));
    const { service } = this.session;
    const { event_id } = await service.sendStateEvent(this.roomId, EVENT_TYPE, content, stateKey(me, hash));
    this.#published.set(hash, { event: { event_id, sender: me, content }, replaces });
    return key;
  }

  /** Another member may have overwritten it; older texts need it. */
  async #formerKey(hash: string, recipients: Recipients): Promise<PublishedKey | undefined> {
    for await (const event of this.#keyEvents(this.sealer.myId, hash)) {
      const former = await this.#openFor(recipients, event);
      if (former) return former;
    }
    return undefined;
  }

  async #newKey(hash: string, recipients: Recipients): Promise<PublishedKey> {
    const { users, block, version } = recipients;
    const keyText = groupKeyText(this.session.privateKeys, this.roomId, users);
    const content = { hash, keys: await this.sealer.seal(keyText, recipients), block, version };
    return { content, key: { hash, block, key: await deriveFileKey(keyText) } };
  }

  /** What stands under the sender's name now. */
  #stateEvent(sender: string, hash: string): RawEvent | undefined {
    const synced = this.#syncedEvent(sender, hash);
    const published = sender === this.sealer.myId ? this.#published.get(hash) : undefined;
    return published && synced?.event_id === published.replaces ? published.event : synced;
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
 * Made from the own private keys, so that all devices of an account publish the same key, also at the same moment. Whoever
 * is in the room, and with which keys, goes into it: a key that was sealed for somebody else's is not used again.
 */
function groupKeyText(privateKeys: string[], roomId: string, users: MemberKeys[]): string {
  const members = users.map(({ id, keys }) => [id, keys]);
  const length = numbersInKey(users.length, MAX_LONG_KEYS) * Uint32Array.BYTES_PER_ELEMENT;
  const bytes = deriveOwnSecret(privateKeys, ["group key", roomId, members], length);
  return new Uint32Array(bytes.slice().buffer).join();
}

const stateKey = (sender: string, hash: string) => `hcrypto.${sender}.${hash}`;

function groupHash(users: MemberKeys[], myId: string): string {
  const others = users.map(({ id }) => id).filter((id) => id !== myId);
  return bytesToHex(md5(utf8ToBytes(`${others.join("")}_v13_2`)));
}
