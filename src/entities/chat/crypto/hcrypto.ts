import type { Room } from "matrix-js-sdk";
import { bytesToHex } from "@noble/hashes/utils.js";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import type { HcryptoUser } from "#entities/chat/types";
import { DecryptedTexts } from "./decryptedTexts";
import { HcryptoRoom } from "./hcryptoRoom";
import type { CryptoSession, HcryptoHelpers, MemberKeys, RoomService } from "./types";

/**
 * End-to-end encryption of texts and files for one signed-in account. Each account has twelve key pairs and publishes
 * their public keys in its profile. Two people derive a shared secret from their key pairs and the height of the chain.
 */
export class Hcrypto implements CryptoSession {
  user: HcryptoUser | null = null;
  privateKeys: string[] = [];
  /** `height` is 1 until the device knows the height of the chain. */
  currentblock = { height: 1 };
  helpers: HcryptoHelpers | null = null;
  texts: DecryptedTexts | null = null;
  readonly rooms = new Map<string, HcryptoRoom>();
  /** Called when the keys of a room's members have changed, so that failed messages can be retried. */
  onKeysLoaded?: (roomId: string) => void;
  #isDestroyed = false;

  constructor(readonly service: RoomService = getMatrixClientService()) {}

  init(user: HcryptoUser): void {
    this.user = user;
    this.privateKeys = user.private.map((entry) => bytesToHex(entry.private));
  }

  setHelpers(helpers: HcryptoHelpers): void {
    this.helpers = helpers;
  }

  /** Opens the cache of decrypted texts. Never fails, since everything works without it. */
  async prepare(address: string): Promise<void> {
    try {
      const texts = await DecryptedTexts.open(address);
      if (this.#isDestroyed) texts.close();
      else this.texts = texts;
    } catch (error) {
      console.error("Hcrypto storage init error:", error);
    }
  }

  /** Returns the room's encryption object once the members' keys are loaded. Creates it if needed. */
  async addRoom(room: Pick<Room, "roomId">, forceUpdate = false): Promise<HcryptoRoom> {
    const added = this.rooms.get(room.roomId) ?? new HcryptoRoom(room.roomId, this);
    this.rooms.set(room.roomId, added);
    return await added.prepare(forceUpdate);
  }

  shareKeys(users: readonly MemberKeys[]): void {
    for (const room of this.rooms.values()) room.updateKeys(users);
  }

  /** The height never decreases. */
  setBlock(block: { height: number }): void {
    if (block.height > this.currentblock.height) this.currentblock = block;
  }

  /** Deletes the decrypted texts of a message and its edits, or of a whole room. */
  async forgetTexts(roomId: string, eventId?: string): Promise<void> {
    await this.texts?.forget(roomId, eventId);
  }

  destroy(): void {
    this.#isDestroyed = true;
    for (const room of this.rooms.values()) room.destroy();
    this.rooms.clear();
    this.texts?.close();
    this.texts = null;
  }
}
