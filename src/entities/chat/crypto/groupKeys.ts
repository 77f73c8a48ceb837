import { md5 } from "@noble/hashes/legacy.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import { accountHexId } from "#shared/lib/chatIdentifiers";
import { deriveFileKey, randomKey } from "./fileCipher";
import { isSealBroken, type Recipients, type RoomSealer } from "./sealer";
import type { CryptoSession, MemberKeys, RawEvent } from "./types";

const EVENT_TYPE = "m.room.encryption";

/** A sender's key for one set of members. */
export interface CommonKey {
  /** Names the set of members, as the sender sees it. */
  hash: string;
  block: number;
  key: CryptoKey;
}

/**
 * The keys that the members of a group publish, each their own for each set of members, in the room's state. Opened ones are
 * kept: both opening and deriving take milliseconds.
 */
export class GroupKeys {
  /** By event id, since a key can be replaced. */
  readonly #opened = new Map<string, Promise<CommonKey>>();
  /** Own keys, by hash, that the sync has not brought yet; `replaces` is the event that they take the place of. */
  readonly #published = new Map<string, { key: CommonKey; replaces?: string }>();
  readonly #publications = new Map<string, Promise<CommonKey>>();

  constructor(
    private readonly roomId: string,
    private readonly session: CryptoSession,
    private readonly sealer: RoomSealer,
  ) {}

  /** The key that a sender's message names; undefined while it is not there. */
  async find(sender: string, hash: string): Promise<CommonKey | undefined> {
    const event = this.#stateEvent(sender, hash);
    const published = sender === this.sealer.myId ? this.#published.get(hash) : undefined;
    if (published && (!event || event.getId() === published.replaces)) return published.key;
    // The server lets others write under this name too.
    if (!event || accountHexId(event.getSender() ?? "") !== sender) return undefined;

    const id = event.getId()!;
    let opened = this.#opened.get(id);
    if (!opened) {
      opened = this.#open({ sender, content: event.getContent() });
      this.#opened.set(id, opened);
      opened.catch(() => this.#opened.delete(id));
    }
    return await opened;
  }

  async #open(event: RawEvent): Promise<CommonKey> {
    const { hash, block } = event.content!;
    return { hash, block, key: await deriveFileKey(await this.sealer.openKey(event)) };
  }

  /** The own key for those who are in the room now; publishes one when there is none that opens. */
  async own(): Promise<CommonKey> {
    const room = this.session.service.getRoom(this.roomId);
    if (!room) throw new Error("Room is not known to the client");
    const recipients = await this.sealer.recipients(room);
    const hash = groupHash(recipients.users, this.sealer.myId);
    const known = await unlessUnreadable(this.find(this.sealer.myId, hash));
    if (known) return known;
    let publication = this.#publications.get(hash);
    if (!publication) {
      publication = this.#publish(hash, recipients).finally(() => this.#publications.delete(hash));
      this.#publications.set(hash, publication);
    }
    return await publication;
  }

  async #publish(hash: string, recipients: Recipients): Promise<CommonKey> {
    const { service } = this.session;
    const me = this.sealer.myId;
    const replaces = this.#stateEvent(me, hash)?.getId();
    const isOwn = (event: RawEvent & { state_key?: string }) =>
      event.type === EVENT_TYPE && event.state_key === stateKey(me, hash) && accountHexId(event.sender ?? "") === me;

    // Another device of this account may have published one that the sync has not brought yet.
    if (!service.client) throw new Error("Cannot send state event: no matrix client access");
    const event = (await service.client.roomState(this.roomId)).find(isOwn);
    let key = event && (await unlessUnreadable(this.#open(event)));
    if (!key) {
      const keyText = randomKey();
      const { block } = recipients;
      const content = { hash, keys: await this.sealer.seal(keyText, recipients), block, version: 2 };
      await service.sendStateEvent(this.roomId, EVENT_TYPE, content, stateKey(me, hash));
      key = { hash, block, key: await deriveFileKey(keyText) };
    }
    this.#published.set(hash, { key, replaces });
    return key;
  }

  #stateEvent(sender: string, hash: string) {
    const room = this.session.service.getRoom(this.roomId);
    return room?.currentState.getStateEvents(EVENT_TYPE, stateKey(sender, hash)) ?? undefined;
  }
}

const stateKey = (sender: string, hash: string) => `hcrypto.${sender}.${hash}`;

function groupHash(users: MemberKeys[], myId: string): string {
  const others = users.map(({ id }) => id).filter((id) => id !== myId);
  return bytesToHex(md5(utf8ToBytes(`${others.join("")}_v13_2`)));
}

/** An own key that a member can no longer open, since they publish other keys now, does not open here either. */
async function unlessUnreadable(key: Promise<CommonKey | undefined>): Promise<CommonKey | undefined> {
  try {
    return await key;
  } catch (error) {
    if (isSealBroken(error)) return undefined;
    throw error;
  }
}
