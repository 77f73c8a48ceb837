import { randomBytes } from "@noble/hashes/utils.js";
import { base64 } from "@scure/base";
import type { Room } from "matrix-js-sdk";
import { accountHexId, base64Text } from "#entities/chat/identifiers";
import { runInSlices } from "#shared/lib/async/eventLoop";
import { AesSiv } from "./aesSiv";
import { runCrypto } from "./workerPool";
import { INVALID_KEYS_OF } from "./publishedKeys";
import { RoomMembers } from "./members";
import type { CryptoSession, EncryptedEntries, EncryptedEntry, MemberKeys, ParticipantOrder, RawEvent } from "./types";

/** Replaces the chain's height in groups, whose keys must not change with it. */
const FIXED_BLOCK = 10;
const NONCE_BYTES = 32;
const MAX_CACHED_CIPHERS = 512;
/** After a failed decryption, keys are reloaded at most this often. */
const RELOAD_INTERVAL_MS = 60_000;

export interface Recipients {
  /** The account itself included. */
  users: MemberKeys[];
  block: number;
  version: 2;
}

/** An encrypted body with the fields of its event that are needed to decrypt it. */
export interface EncryptedBody {
  body: string;
  /** Hex name. */
  sender: string;
  block: unknown;
  version: unknown;
  /** The error when the body has no entry for this account. */
  notForMe: string;
}

interface ParsedBody {
  /** All participants: the sender and the recipients. */
  ids: string[];
  /** The other side of the shared secret. */
  peer: string;
  entry: EncryptedEntry;
  block: number;
  order: ParticipantOrder;
}

/**
 * Encrypts a text separately for each person in a room, and decrypts such texts: with AES-SIV (RFC 5297), whose key is
 * the secret shared by sender and recipient. The same text with the same secret gives the same ciphertext: existing
 * clients use only the length of the nonce, as the number of empty associated strings (`AesSiv`). Encryption takes
 * microseconds and runs here. Shared secrets take milliseconds: they are computed in a worker, and cached.
 */
export class PairwiseCipher {
  readonly members: RoomMembers;
  readonly #ciphers = new Map<string, AesSiv>();
  /** Ciphers whose secrets are being computed. */
  readonly #pendingCiphers = new Map<string, Promise<AesSiv>>();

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
   * The members of the room. For an edit, `originalIds` are the recipients of the original text, and members who have
   * joined since are left out.
   */
  async recipients(room: Room, originalIds?: readonly string[]): Promise<Recipients> {
    const isDirect = this.isDirect(room);
    const members = this.members.recipientIds(room, isDirect);
    const ids = originalIds ? this.#remaining(members, originalIds) : members;
    await this.members.load(ids);
    await this.members.confirm(ids);
    const missing = ids.filter((id) => !this.members.hasKeys(id)).map((id) => id.slice(0, 10));
    if (missing.length) console.warn(`[hcrypto] ${missing.length} member(s) missing encryption keys:`, missing);
    const block = isDirect ? heightOf(this.session) : FIXED_BLOCK;
    return { users: this.members.participants(ids, 2), block, version: 2 };
  }

  /**
   * The original recipients who are still members. If all have left, an edit is still encrypted for them: through their
   * entries, other devices of the account can decrypt it.
   */
  #remaining(members: readonly string[], originalIds: readonly string[]): string[] {
    const remaining = members.filter((id) => id === this.myId || originalIds.includes(id));
    return remaining.length > 1 ? remaining : [this.myId, ...originalIds];
  }

  /** Returns the base64 text of `EncryptedEntries`. */
  async encrypt(text: string, { users, block }: Recipients): Promise<string> {
    if (!users.length) throw new Error("No recipients with published keys — refusing to encrypt empty body");
    const others = users.map(({ id }) => id).filter((id) => id !== this.myId);
    // The sender's keys are part of each secret: without them nobody could decrypt the text.
    if (!others.length || others.length === users.length) throw new Error("emptykey");
    const ciphers = await this.#ciphersFor(users, block, others);
    const bytes = new TextEncoder().encode(text);
    const ownIndex = users.findIndex(({ id }) => id === this.myId);
    const entries = others.map((id, i): [string, EncryptedEntry] => {
      const encrypted = base64.encode(ciphers[i].encrypt(bytes, NONCE_BYTES));
      return [id, { encrypted, nonce: base64.encode(randomBytes(NONCE_BYTES)), place: ownIndex }];
    });
    return base64Text.encode(JSON.stringify(Object.fromEntries(entries)));
  }

  /**
   * `findStored` looks up the decrypted text in storage. Decrypting with a cached secret is faster, so it is only
   * called if there is none.
   */
  async decrypt(encrypted: EncryptedBody, findStored?: () => Promise<string | undefined>): Promise<string> {
    const { parsed, text } = await runInSlices(() => {
      const parsed = this.#parse(encrypted);
      return { parsed, text: this.#decryptWithCachedSecret(parsed) };
    });
    return text ?? (await findStored?.()) ?? (await this.#decryptWithKeys(parsed));
  }

  async #decryptWithKeys({ ids, peer, entry, block, order }: ParsedBody): Promise<string> {
    await this.members.load(ids);
    const decryptWith = async (users: MemberKeys[]) => {
      if (users.length < ids.length) throw new Error("emptykey"); // retried when the missing keys are loaded
      const [cipher] = await this.#ciphersFor(users, block, [peer]);
      return await runInSlices(() => decryptEntry(cipher, entry));
    };
    const users = this.members.participants(ids, order);
    try {
      return await decryptWith(users);
    } catch (error) {
      if (!isWrongSecret(error)) throw error;
      // A participant may have published other keys since these were loaded.
      await this.members.load(ids, { force: true, minAgeMs: RELOAD_INTERVAL_MS });
      const reloaded = this.members.participants(ids, order);
      if (reloaded.every((user, i) => user === users[i])) throw error;
      return await decryptWith(reloaded);
    }
  }

  #decryptWithCachedSecret({ ids, peer, entry, block, order }: ParsedBody): string | undefined {
    const cipher = this.#ciphers.get(this.#cipherName(this.members.participants(ids, order), block, peer));
    try {
      return cipher && decryptEntry(cipher, entry);
    } catch {
      return undefined; // the keys may be outdated
    }
  }

  /** Hex names of the recipients of a key event. */
  recipientsOf = ({ keys }: NonNullable<RawEvent["content"]>): string[] => Object.keys(parseEntries(String(keys)));

  /** The key text of a file, from its message, or of a group, from its key event. */
  async decryptKey(event: RawEvent): Promise<string> {
    const content = event.content ?? {};
    const secrets = content.keys ? content : (content.info?.secrets ?? content.secrets ?? content.pbody?.secrets);
    if (!secrets?.keys || !secrets.block) throw new Error("Missing secrets or block");
    return await this.decrypt({
      body: String(secrets.keys),
      sender: accountHexId(event.sender ?? ""),
      block: secrets.block,
      version: secrets.version ?? secrets.v,
      notForMe: "emptyforme",
    });
  }

  #parse({ body, sender, block, version, notForMe }: EncryptedBody): ParsedBody {
    const entries = parseEntries(body);
    const me = this.myId;
    // The account's own texts have no entry for itself. Any other one will do, since both sides share its secret.
    const peer = sender === me ? Object.keys(entries).find((id) => id !== me) : sender;
    const entry = peer && entries[sender === me ? peer : me];
    if (!entry) throw new Error(notForMe);
    const recipients = Object.keys(entries).filter((id) => id !== sender);
    const { place } = entry;
    const ids = recipients.toSpliced(place ?? recipients.length, 0, sender);
    return { ids, peer, entry, block: Number(block), order: place === undefined ? Number(version) || 1 : ids };
  }

  async #ciphersFor(users: MemberKeys[], block: number, targetUserIds: string[]): Promise<AesSiv[]> {
    const nameOf = (id: string) => this.#cipherName(users, block, id);
    const find = (id: string) => this.#ciphers.get(nameOf(id)) ?? this.#pendingCiphers.get(nameOf(id));
    const missing = targetUserIds.filter((id) => !find(id));
    if (missing.length) {
      const computing = this.#computeSecrets(users, block, missing);
      for (const id of missing) this.#addPendingCipher(nameOf(id), computing, id);
    }
    return await Promise.all(targetUserIds.map((id) => find(id)!));
  }

  /** All messages of a page of history may need the same secret at the same moment. */
  #addPendingCipher(name: string, computing: Promise<Record<string, Uint8Array>>, id: string): void {
    const cipher = computing.then((secrets) => {
      const added = new AesSiv(secrets[id]);
      if (this.#ciphers.size >= MAX_CACHED_CIPHERS) this.#ciphers.delete(this.#ciphers.keys().next().value!);
      this.#ciphers.set(name, added);
      return added;
    });
    this.#pendingCiphers.set(name, cipher);
    const remove = () => this.#pendingCiphers.delete(name);
    cipher.then(remove, remove);
  }

  async #computeSecrets(
    users: MemberKeys[],
    block: number,
    targetUserIds: string[],
  ): Promise<Record<string, Uint8Array>> {
    const participants = users.map(({ id, keys }) => ({ id, keys }));
    const { privateKeys } = this.session;
    try {
      return await runCrypto(() => ({ type: "computeKeys", users: participants, privateKeys, block, targetUserIds }));
    } catch (error) {
      const [, id] = (error as Error).message.split(INVALID_KEYS_OF);
      if (id) this.members.rejectKeysOf(id);
      throw error;
    }
  }

  /** Names all that the shared secret depends on, except for the account's private keys. */
  #cipherName(users: MemberKeys[], block: number, targetUserId: string): string {
    return [this.members.revision, block, targetUserId, ...users.map(({ id }) => id)].join();
  }
}

/**
 * The height of the chain. Until the device knows it, each text gets a random height, which its message contains for the
 * recipients. With a fixed height, the home server would recognise repeated texts.
 */
const heightOf = ({ currentblock: { height } }: CryptoSession): number =>
  height > 1 ? height : 2 + Math.floor(Math.random() * 1_000_000);

function decryptEntry(cipher: AesSiv, { encrypted, nonce }: EncryptedEntry): string {
  return new TextDecoder().decode(cipher.decrypt(base64.decode(encrypted), base64.decode(nonce).length));
}

/** The text was encrypted with other keys, or damaged. */
const isWrongSecret = (error: unknown) => error instanceof Error && error.message.startsWith("AES-SIV");

function parseEntries(body: string): EncryptedEntries {
  let json: string;
  try {
    json = base64Text.decode(body);
  } catch (error) {
    throw new Error(`Invalid Base64 in body: ${(error as Error).message}`, { cause: error });
  }
  if (!json.startsWith("{")) throw new Error("Not hcrypto format (body is not JSON)");
  let entries: Record<string, Partial<EncryptedEntry> | null>;
  try {
    entries = JSON.parse(json);
  } catch (error) {
    throw new Error(`Not hcrypto format (JSON parse failed): ${(error as Error).message}`, { cause: error });
  }
  const valid = Object.entries(entries).filter(
    ([, entry]) => typeof entry?.encrypted === "string" && typeof entry.nonce === "string",
  );
  if (!valid.length) throw new Error("Empty encrypted body — sender may lack encryption keys");
  return Object.fromEntries(valid) as EncryptedEntries;
}
