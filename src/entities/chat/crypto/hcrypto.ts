import type { Room } from "matrix-js-sdk";
import { bytesToHex } from "@noble/hashes/utils.js";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import type { HcryptoUser } from "#entities/chat/types";
import { DecryptedTexts } from "./decryptedTexts";
import { HcryptoRoom } from "./hcryptoRoom";
import type { CryptoSession, HcryptoHelpers, MemberKeys, RoomService } from "./types";

/**
 * End-to-end encryption of one signed-in account: message bodies, the keys of groups, and files. Keys come from the twelve
 * key pairs that each account has and publishes in its profile, together with the height of the chain.
 */
export class Hcrypto implements CryptoSession {
  user: HcryptoUser | null = null;
  privateKeys: string[] = [];
  currentblock = { height: 1 };
  helpers: HcryptoHelpers | null = null;
  texts: DecryptedTexts | null = null;
  readonly rooms = new Map<string, HcryptoRoom>();
  /** Called when keys of a room's members have come or changed: what failed for want of them can be tried again. */
  onKeysLoaded?: (roomId: string) => void;
  #destroyed = false;

  constructor(readonly service: RoomService = getMatrixClientService()) {}

  init(user: HcryptoUser): void {
    this.user = user;
    this.privateKeys = user.private.map((entry) => bytesToHex(entry.private));
  }

  setHelpers(helpers: HcryptoHelpers): void {
    this.helpers = helpers;
  }

  /** Opens the store of decrypted texts. Never fails: everything works without it. */
  async prepare(address: string): Promise<void> {
    try {
      const texts = await DecryptedTexts.open(address);
      if (this.#destroyed) texts.close();
      else this.texts = texts;
    } catch (error) {
      console.error("Hcrypto storage init error:", error);
    }
  }

  /** The room's encryption object, made when missing, with the members' keys loaded. */
  async addRoom(room: Pick<Room, "roomId">, forceUpdate = false): Promise<HcryptoRoom> {
    let added = this.rooms.get(room.roomId);
    if (!added) this.rooms.set(room.roomId, (added = new HcryptoRoom(room.roomId, this)));
    return await added.prepare(forceUpdate);
  }

  spreadKeys(users: readonly MemberKeys[]): void {
    for (const room of this.rooms.values()) room.updateKeys(users);
  }

  /** The height never decreases. */
  setBlock(block: { height: number }): void {
    if (block.height > this.currentblock.height) this.currentblock = block;
  }

  /** For a deleted message, with its edits, or for a cleared room. */
  async forgetTexts(roomId: string, eventId?: string): Promise<void> {
    await this.texts?.forget(roomId, eventId);
  }

  destroy(): void {
    this.#destroyed = true;
    for (const room of this.rooms.values()) room.destroy();
    this.rooms.clear();
    this.texts?.close();
    this.texts = null;
  }
}
