import { randomBytes } from "@noble/hashes/utils.js";
import { base64 } from "@scure/base";
import type { Room } from "matrix-js-sdk";
import { accountHexId, base64Text } from "#entities/chat/identifiers";
import { runInSlices } from "#shared/lib/async/eventLoop";
import { AesSiv } from "./aesSiv";
import { runCrypto } from "./bridge";
import { INVALID_KEYS_OF } from "./keyCount";
import { RoomMembers } from "./members";
import type { CryptoSession, MemberKeys, ParticipantOrder, RawEvent, SealedText, SealedTexts } from "./types";

/** Stands for the chain's height where the keys of a room must not change with it. */
const FIXED_BLOCK = 10;
const NONCE_BYTES = 32;
const MAX_CIPHERS = 512;
/** Keys that no longer fit are asked for anew at most this often. */
const RELOAD_MS = 60_000;

export interface Recipients {
  /** The own account included. */
  users: MemberKeys[];
  block: number;
  version: 2;
}

/** What is sealed, as it stands in an event. */
export interface SealedBody {
  body: string;
  /** Hex name. */
  sender: string;
  block: unknown;
  version: unknown;
  /** The error when nothing in the body is for this account. */
  notForMe: string;
}

interface ReadBody {
  /** Everybody who takes part. */
  ids: string[];
  /** With whom the key of the entry is shared. */
  peer: string;
  entry: SealedText;
  block: number;
  order: ParticipantOrder;
}

/**
 * Seals a text for each person in a room, and opens what others sealed, with AES-SIV under the key that the two share.
 * Sealing takes microseconds, less than asking the worker; the keys, which take long, come from there and are kept.
 */
export class PairwiseCipher {
  readonly members: RoomMembers;
  readonly #ciphers = new Map<string, AesSiv>();
  /** Those whose keys are being computed. */
  readonly #awaited = new Map<string, Promise<AesSiv>>();

  constructor(
    roomId: string,
    private readonly session: CryptoSession,
  ) {
    this.members = new RoomMembers(roomId, session);
  }

  get myId(): string {
    if (!this.session.user) throw new Error("userinfo");
    return this.session.user.userinfo.id;
  }

  isDirect(room: Room): boolean {
    return !!this.members.recipients || !!this.session.helpers?.isTetatetChat(room);
  }

  /**
   * Whom to encrypt for: the members of the room or, with `named`, only these among them. If all of these have left,
   * they stay the recipients: other devices of the account can read the text through their entries, and members who
   * joined since can't.
   */
  async recipients(room: Room, named?: readonly string[]): Promise<Recipients> {
    const isDirect = this.isDirect(room);
    const present = this.members.present(room, isDirect);
    const left = present.filter((id) => id === this.myId || named?.includes(id));
    const ids = left.length > 1 ? left : named ? [this.myId, ...named] : present;
    await this.members.load(ids);
    await this.members.confirm(ids);
    const missing = ids.filter((id) => !this.members.hasKeys(id)).map((id) => id.slice(0, 10));
    if (missing.length) console.warn(`[hcrypto] ${missing.length} member(s) missing encryption keys:`, missing);
    const block = isDirect ? this.session.currentblock.height : FIXED_BLOCK;
    return { users: this.members.participants(ids, 2), block, version: 2 };
  }

  /** The base64 text of what is sealed for each of the others. */
  async seal(text: string, { users, block }: Recipients): Promise<string> {
    if (!users.length) throw new Error("No recipients with published keys — refusing to encrypt empty body");
    const others = users.map(({ id }) => id).filter((id) => id !== this.myId);
    // Readers take the sender into account, so without own keys nobody could open it.
    if (!others.length || others.length === users.length) throw new Error("emptykey");
    const ciphers = await this.#ciphersFor(users, block, others);
    const bytes = new TextEncoder().encode(text);
    const place = users.findIndex(({ id }) => id === this.myId);
    const entries = others.map((id, i): [string, SealedText] => {
      const encrypted = base64.encode(ciphers[i].seal(bytes, NONCE_BYTES));
      return [id, { encrypted, nonce: base64.encode(randomBytes(NONCE_BYTES)), place }];
    });
    return base64Text.encode(JSON.stringify(Object.fromEntries(entries)));
  }

  /** `findStored` is asked only when the key is not at hand: with it, decrypting is quicker than looking up. */
  async open(sealed: SealedBody, findStored?: () => Promise<string | undefined>): Promise<string> {
    const { read, atOnce } = await runInSlices(() => {
      const read = this.#read(sealed);
      return { read, atOnce: this.#openAtOnce(read) };
    });
    return atOnce ?? (await findStored?.()) ?? (await this.#openWithKeys(read));
  }

  async #openWithKeys({ ids, peer, entry, block, order }: ReadBody): Promise<string> {
    await this.members.load(ids);
    const openFor = async (users: MemberKeys[]) => {
      if (users.length < ids.length) throw new Error("emptykey"); // may come later
      const [cipher] = await this.#ciphersFor(users, block, [peer]);
      return await runInSlices(() => openText(cipher, entry));
    };
    const users = this.members.participants(ids, order);
    try {
      return await openFor(users);
    } catch (error) {
      if (!isSealBroken(error)) throw error;
      // Somebody may have published other keys since these were loaded.
      await this.members.load(ids, { force: true, minAgeMs: RELOAD_MS });
      const reloaded = this.members.participants(ids, order);
      if (reloaded.every((user, i) => user === users[i])) throw error;
      return await openFor(reloaded);
    }
  }

  #openAtOnce({ ids, peer, entry, block, order }: ReadBody): string | undefined {
    const cipher = this.#ciphers.get(this.#cipherName(this.members.participants(ids, order), block, peer));
    try {
      return cipher && openText(cipher, entry);
    } catch {
      return undefined; // other keys may be right
    }
  }

  /** Hex names of those for whom the key in a key event is sealed. */
  recipientsOf = ({ keys }: NonNullable<RawEvent["content"]>): string[] => Object.keys(parseSealedTexts(String(keys)));

  /** The key text of a file, from its message, or of a group, from its key event. */
  async openKey(event: RawEvent): Promise<string> {
    const content = event.content ?? {};
    const secrets = content.keys ? content : (content.info?.secrets ?? content.secrets ?? content.pbody?.secrets);
    if (!secrets?.keys || !secrets.block) throw new Error("Missing secrets or block");
    const sealed = {
      body: String(secrets.keys),
      sender: accountHexId(event.sender ?? ""),
      block: secrets.block,
      version: secrets.version ?? secrets.v,
      notForMe: "emptyforme",
    };
    return await this.open(sealed);
  }

  #read({ body, sender, block, version, notForMe }: SealedBody): ReadBody {
    const entries = parseSealedTexts(body);
    const me = this.myId;
    // The own texts are read from another's entry: the key is the same for both sides.
    const peer = sender === me ? Object.keys(entries).find((id) => id !== me) : sender;
    const entry = peer && entries[sender === me ? peer : me];
    if (!entry) throw new Error(notForMe);
    const others = Object.keys(entries).filter((id) => id !== sender);
    const { place } = entry;
    const ids = others.toSpliced(place ?? others.length, 0, sender);
    return { ids, peer, entry, block: Number(block), order: place === undefined ? Number(version) || 1 : ids };
  }

  async #ciphersFor(users: MemberKeys[], block: number, targetUserIds: string[]): Promise<AesSiv[]> {
    const nameOf = (id: string) => this.#cipherName(users, block, id);
    const find = (id: string) => this.#ciphers.get(nameOf(id)) ?? this.#awaited.get(nameOf(id));
    const missing = targetUserIds.filter((id) => !find(id));
    if (missing.length) {
      const computing = this.#computeKeys(users, block, missing);
      for (const id of missing) this.#awaitCipher(nameOf(id), computing, id);
    }
    return await Promise.all(targetUserIds.map((id) => find(id)!));
  }

  /** The texts of a page of history that were sealed in one block ask for it at the same moment. */
  #awaitCipher(name: string, computing: Promise<Record<string, Uint8Array>>, id: string): void {
    const cipher = computing.then((keys) => {
      const added = new AesSiv(keys[id]);
      if (this.#ciphers.size >= MAX_CIPHERS) this.#ciphers.delete(this.#ciphers.keys().next().value!);
      this.#ciphers.set(name, added);
      return added;
    });
    this.#awaited.set(name, cipher);
    const forget = () => this.#awaited.delete(name);
    cipher.then(forget, forget);
  }

  async #computeKeys(users: MemberKeys[], block: number, targetUserIds: string[]): Promise<Record<string, Uint8Array>> {
    const participants = users.map(({ id, keys }) => ({ id, keys }));
    const { privateKeys } = this.session;
    try {
      return await runCrypto(() => ({ type: "computeKeys", users: participants, privateKeys, block, targetUserIds }));
    } catch (error) {
      const [, id] = (error as Error).message.split(INVALID_KEYS_OF);
      if (id) this.members.refuseKeys(id);
      throw error;
    }
  }

  /** What a pair's key depends on, except the own keys. */
  #cipherName(users: MemberKeys[], block: number, targetUserId: string): string {
    return [this.members.revision, block, targetUserId, ...users.map(({ id }) => id)].join();
  }
}

function openText(cipher: AesSiv, { encrypted, nonce }: SealedText): string {
  return new TextDecoder().decode(cipher.open(base64.decode(encrypted), base64.decode(nonce).length));
}

/** Sealed under other keys, or damaged: trying again with the same keys is of no use. */
const isSealBroken = (error: unknown) => error instanceof Error && error.message.startsWith("AES-SIV");

function parseSealedTexts(body: string): SealedTexts {
  let json: string;
  try {
    json = base64Text.decode(body);
  } catch (error) {
    throw new Error(`Invalid Base64 in body: ${(error as Error).message}`, { cause: error });
  }
  if (!json.startsWith("{")) throw new Error("Not hcrypto format (body is not JSON)");
  let entries: Record<string, Partial<SealedText> | null>;
  try {
    entries = JSON.parse(json);
  } catch (error) {
    throw new Error(`Not hcrypto format (JSON parse failed): ${(error as Error).message}`, { cause: error });
  }
  const valid = Object.entries(entries).filter(
    ([, entry]) => typeof entry?.encrypted === "string" && typeof entry.nonce === "string",
  );
  if (!valid.length) throw new Error("Empty encrypted body — sender may lack encryption keys");
  return Object.fromEntries(valid) as SealedTexts;
}
