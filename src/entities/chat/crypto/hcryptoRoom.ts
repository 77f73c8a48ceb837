import type { Room } from "matrix-js-sdk";
import { bytesToHex } from "@noble/hashes/utils.js";
import type { FileSecrets } from "#entities/chat/types";
import { accountHexId } from "#entities/chat/identifiers";
import { runCrypto } from "./workerPool";
import { decryptedFileType, encryptBytes, encryptFile, numbersInKey, randomKey } from "./fileCipher";
import { GroupKeys } from "./groupKeys";
import { isUnencryptedRoom } from "./unencryptedGroups";
import { HCRYPTO_KEY_COUNT } from "./publishedKeys";
import { PairwiseCipher } from "./pairwiseCipher";
import { cryptoTrace } from "./trace";
import type { CryptoSession, DecryptedBody, EncryptedContent, MemberKeys, RawEvent } from "./types";

/**
 * With more recipients, the key text of a file is shorter: see `numbersInKey`. The limit is lower than for group keys,
 * since the event of a file also has a caption, and that of a document contains the encrypted keys twice.
 */
const MAX_LONG_KEY_RECIPIENTS = 40;

/**
 * Encrypts and decrypts for one room. In a conversation of two, each text is encrypted for the other person. In a group,
 * each sender has a key that the members know (`GroupKeys`).
 */
export class HcryptoRoom {
  readonly #cipher: PairwiseCipher;
  readonly #groupKeys: GroupKeys;

  constructor(
    readonly roomId: string,
    private readonly session: CryptoSession,
  ) {
    this.#cipher = new PairwiseCipher(roomId, session);
    this.#groupKeys = new GroupKeys(roomId, session, this.#cipher);
  }

  get #room(): Room | null {
    return this.session.service.getRoom(this.roomId);
  }

  /** Only for a conversation of two: see `RoomMembers.recipients`. */
  set recipients(recipients: readonly string[] | undefined) {
    this.#cipher.members.recipients = recipients;
  }

  #isUnencrypted(room: Room): boolean {
    return !this.#cipher.isDirect(room) && isUnencryptedRoom(room);
  }

  /** Texts may be sent unencrypted only when this is false. */
  requiresEncryption(): boolean {
    const room = this.#room;
    return !room || !this.#isUnencrypted(room);
  }

  /** False while missing keys block texts. Then they are loaded, and `onKeysLoaded` is called. */
  canBeEncrypt(): boolean {
    const room = this.#room;
    if (!room || this.#isUnencrypted(room) || this.session.privateKeys.length !== HCRYPTO_KEY_COUNT) return false;
    const { members, myId } = this.#cipher;
    const ids = members.recipientIds(room, this.#cipher.isDirect(room));
    if (ids.length < 2 || !ids.includes(myId)) return false;
    void members.load(ids);
    return !members.findBlocking(room, ids).length;
  }

  /** Hex names of the people for whom texts are encrypted. */
  #recipientIds(): string[] {
    const room = this.#room;
    if (!room || this.#isUnencrypted(room)) return [];
    return this.#cipher.members.recipientIds(room, this.#cipher.isDirect(room));
  }

  /**
   * Hex names of the people whose missing keys block texts. If there are none, of the people who can't read texts since
   * they have no keys.
   */
  withoutKeys(): string[] {
    const room = this.#room;
    if (!room) return [];
    const { members } = this.#cipher;
    const ids = this.#recipientIds();
    const blocking = members.findBlocking(room, ids);
    return blocking.length ? blocking : ids.filter((id) => !members.hasKeys(id));
  }

  /** Hex names of the people about whose keys the platform's proxies disagree. */
  withDisputedKeys(): string[] {
    return this.withoutKeys().filter((id) => this.#cipher.members.isDisputed(id));
  }

  /** Loads the members' missing keys, or with `forceUpdate` all keys. */
  async prepare(forceUpdate = false): Promise<this> {
    const { members } = this.#cipher;
    const ids = this.#recipientIds();
    await members.load(ids, forceUpdate ? { force: true, minAgeMs: 0 } : {});
    return this;
  }

  /**
   * For an edit, `replaced` is the encrypted content of the original text. The edit gets the same recipients, so that
   * members who joined since can't read it.
   */
  async encryptEvent(text: string, replaced?: RawEvent["content"]): Promise<EncryptedContent> {
    const room = this.#room;
    if (!room) throw new Error("Room is not known to the client");
    const isDirect = this.#cipher.isDirect(room);
    cryptoTrace("encrypt", { roomId: this.roomId, tetatet: isDirect, textLen: text.length });
    const originalIds = replaced && (await this.#recipientsOf(replaced));
    if (!isDirect) return await this.#encryptEventGroup(text, originalIds);
    const recipients = await this.#cipher.recipients(room, originalIds);
    const body = await this.#cipher.encrypt(text, recipients);
    return { msgtype: "m.encrypted", block: recipients.block, version: recipients.version, body };
  }

  #recipientsOf({ hash, body }: Record<string, unknown>) {
    return hash ? this.#groupKeys.recipientsOf(String(hash)) : this.#cipher.recipientsOf({ keys: body });
  }

  async #encryptEventGroup(text: string, originalIds?: readonly string[]): Promise<EncryptedContent> {
    const { key, block, hash } = await this.#groupKeys.ownKey(originalIds);
    const data = await encryptBytes(new TextEncoder().encode(text), key);
    return { msgtype: "m.encrypted", body: bytesToHex(new Uint8Array(data)), block, hash };
  }

  async decryptEvent(event: RawEvent): Promise<DecryptedBody> {
    const { texts, user } = this.session;
    if (!user) throw new Error("userinfo");
    const content = event.content ?? {};
    const sender = accountHexId(event.sender ?? "");
    cryptoTrace("decrypt:route", { roomId: this.roomId, eventId: event.event_id, hash: content.hash, sender });

    const encrypted = {
      body: String(content.body ?? ""),
      sender,
      block: content.block,
      version: content.version ?? 2,
      notForMe: "no encrypted payload for this user — sender may not have our encryption keys",
    };
    const findStored = async () => texts?.read(this.roomId, event);
    const body = content.hash
      ? ((await findStored()) ?? (await this.#groupKeys.decrypt(sender, String(content.hash), encrypted.body)))
      : await this.#cipher.decrypt(encrypted, findStored);
    texts?.write(this.roomId, event, body);
    return { body, msgtype: "m.text" };
  }

  async encryptFile(file: Blob): Promise<{ file: File; secrets: FileSecrets }> {
    const room = this.#room;
    if (!room) throw new Error("Room is not known to the client");
    const recipients = await this.#cipher.recipients(room);
    const keyText = randomKey(numbersInKey(recipients.users.length, MAX_LONG_KEY_RECIPIENTS));
    const secrets = {
      block: recipients.block,
      keys: await this.#cipher.encrypt(keyText, recipients),
      v: recipients.version,
    };
    return { file: await encryptFile(file, keyText), secrets };
  }

  /** The key text of a file, from the event that carries its `secrets`. */
  async decryptKey(event: RawEvent): Promise<string> {
    return await this.#cipher.decryptKey(event);
  }

  async decryptFile(file: Blob, keyText: string, type?: string): Promise<File> {
    const data = await runCrypto(async () => ({
      type: "decryptFile",
      data: await file.arrayBuffer(),
      secret: keyText,
    }));
    return new File([data], "decrypted", { type: decryptedFileType(file.type, type) });
  }

  updateKeys(users: readonly MemberKeys[]): void {
    this.#cipher.members.update(users);
  }

  /** Deletes the members' keys, and ignores pending loads. */
  destroy(): void {
    this.#cipher.members.clear();
  }
}
