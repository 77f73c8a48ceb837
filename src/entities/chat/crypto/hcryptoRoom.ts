import type { Room } from "matrix-js-sdk";
import { bytesToHex } from "@noble/hashes/utils.js";
import type { FileSecrets } from "#entities/chat/types";
import { accountHexId } from "#entities/chat/identifiers";
import { runCrypto } from "./bridge";
import { decryptedFileType, encryptBytes, encryptFile, numbersInKey, randomKey } from "./fileCipher";
import { GroupKeys } from "./groupKeys";
import { isUnencryptedRoom } from "./unencryptedGroups";
import { HCRYPTO_KEY_COUNT } from "./keyCount";
import { PairwiseCipher } from "./pairwiseCipher";
import { cryptoTrace } from "./trace";
import type { CryptoSession, DecryptedBody, EncryptedContent, MemberKeys, RawEvent } from "./types";

/** A file's event has to hold a caption, too, and the keys of a document twice. */
const MAX_LONG_KEYS = 40;

/** Encrypts and decrypts for one room. */
export class HcryptoRoom {
  readonly #sealer: PairwiseCipher;
  readonly #groupKeys: GroupKeys;

  constructor(
    readonly roomId: string,
    private readonly session: CryptoSession,
  ) {
    this.#sealer = new PairwiseCipher(roomId, session);
    this.#groupKeys = new GroupKeys(roomId, session, this.#sealer);
  }

  get #room(): Room | null {
    return this.session.service.getRoom(this.roomId);
  }

  /** For a conversation of two: see `RoomMembers.recipients`. */
  set recipients(recipients: readonly string[] | undefined) {
    this.#sealer.members.recipients = recipients;
  }

  /** Never a conversation of two: its encryption can't end. */
  #isOpen(room: Room): boolean {
    return !this.#sealer.isDirect(room) && isUnencryptedRoom(room);
  }

  /** Texts may leave in clear only when this is false. */
  requiresEncryption(): boolean {
    const room = this.#room;
    return !room || !this.#isOpen(room);
  }

  /** Whether nobody's missing keys hold up texts. They are asked for; `onKeysLoaded` tells when they came. */
  canBeEncrypt(): boolean {
    const room = this.#room;
    if (!room || this.#isOpen(room) || this.session.privateKeys.length !== HCRYPTO_KEY_COUNT) return false;
    const { members, myId } = this.#sealer;
    const ids = members.present(room, this.#sealer.isDirect(room));
    if (ids.length < 2 || !ids.includes(myId)) return false;
    void members.load(ids);
    return !members.holdingUp(room, ids).length;
  }

  /** Hex names of those for whom texts are encrypted. */
  #readers(): string[] {
    const room = this.#room;
    if (!room || this.#isOpen(room)) return [];
    return this.#sealer.members.present(room, this.#sealer.isDirect(room));
  }

  /** Hex names of those for whose keys texts wait; else of those who can't read them, as they have none. */
  withoutKeys(): string[] {
    const room = this.#room;
    if (!room) return [];
    const { members } = this.#sealer;
    const readers = this.#readers();
    const awaited = members.holdingUp(room, readers);
    return awaited.length ? awaited : readers.filter((id) => !members.hasKeys(id));
  }

  /** Those among them about whose keys the servers differ. */
  withDisputedKeys(): string[] {
    return this.withoutKeys().filter((id) => this.#sealer.members.isDisputed(id));
  }

  /** Loads the members' keys; all of them anew when forced. */
  async prepare(forceUpdate = false): Promise<this> {
    const { members } = this.#sealer;
    const ids = this.#readers();
    await members.load(ids, forceUpdate ? { force: true, minAgeMs: 0 } : {});
    return this;
  }

  /** `replaced`: the encrypted content of an own text that this one corrects. Who came later could not read that, nor this. */
  async encryptEvent(text: string, replaced?: RawEvent["content"]): Promise<EncryptedContent> {
    const room = this.#room;
    if (!room) throw new Error("Room is not known to the client");
    const isDirect = this.#sealer.isDirect(room);
    cryptoTrace("encrypt", { roomId: this.roomId, tetatet: isDirect, textLen: text.length });
    const readers = replaced && (await this.#recipientsOf(replaced));
    if (!isDirect) return await this.#encryptEventGroup(text, readers);
    const recipients = await this.#sealer.recipients(room, readers);
    const body = await this.#sealer.seal(text, recipients);
    return { msgtype: "m.encrypted", block: recipients.block, version: recipients.version, body };
  }

  #recipientsOf({ hash, body }: Record<string, unknown>) {
    return hash ? this.#groupKeys.recipientsOf(String(hash)) : this.#sealer.recipientsOf({ keys: body });
  }

  async #encryptEventGroup(text: string, readers?: readonly string[]): Promise<EncryptedContent> {
    const { key, block, hash } = await this.#groupKeys.own(readers);
    const data = await encryptBytes(new TextEncoder().encode(text), key);
    return { msgtype: "m.encrypted", body: bytesToHex(new Uint8Array(data)), block, hash };
  }

  async decryptEvent(event: RawEvent): Promise<DecryptedBody> {
    const { texts, user } = this.session;
    if (!user) throw new Error("userinfo");
    const content = event.content ?? {};
    const sender = accountHexId(event.sender ?? "");
    cryptoTrace("decrypt:route", { roomId: this.roomId, eventId: event.event_id, hash: content.hash, sender });

    const sealed = {
      body: String(content.body ?? ""),
      sender,
      block: content.block,
      version: content.version ?? 2,
      notForMe: "no encrypted payload for this user — sender may not have our encryption keys",
    };
    const findStored = async () => texts?.read(this.roomId, event);
    const body = content.hash
      ? ((await findStored()) ?? (await this.#groupKeys.decrypt(sender, String(content.hash), sealed.body)))
      : await this.#sealer.open(sealed, findStored);
    texts?.write(this.roomId, event, body);
    return { body, msgtype: "m.text" };
  }

  async encryptFile(file: Blob): Promise<{ file: File; secrets: FileSecrets }> {
    const room = this.#room;
    if (!room) throw new Error("Room is not known to the client");
    const recipients = await this.#sealer.recipients(room);
    const keyText = randomKey(numbersInKey(recipients.users.length, MAX_LONG_KEYS));
    const secrets = {
      block: recipients.block,
      keys: await this.#sealer.seal(keyText, recipients),
      v: recipients.version,
    };
    return { file: await encryptFile(file, keyText), secrets };
  }

  /** The key text of a file, from the event that carries its `secrets`. */
  async decryptKey(event: RawEvent): Promise<string> {
    return await this.#sealer.openKey(event);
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
    this.#sealer.members.update(users);
  }

  /** Forgets the members' keys; loads under way come to nothing. */
  destroy(): void {
    this.#sealer.members.clear();
  }
}
