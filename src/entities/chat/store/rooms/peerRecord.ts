/**
 * Records the other person (the peer) of a conversation of two in the room's account data. A new device reads it there,
 * since the room's name and alias may have been changed. It is encrypted, so that the server can't put in another person.
 */
import type { Room } from "matrix-js-sdk";
import { decryptRecord, encryptRecord } from "#entities/chat/crypto/index";
import { PEER_TYPE } from "#entities/chat/matrix/index";
import { sleep } from "#shared/lib/async/timeout";
import { privateKeysOf } from "../people/aliasRecord";
import type { ChatState } from "../state";
import { roomOf } from "./roomMirror";

/** After a long absence there may be hundreds of records to write. The user's own requests go first. */
const WRITE_INTERVAL_MS = 500;

const written = new WeakSet<Room>();

/** Has the room id, so that the server can't use one room's record for another. */
const recordName = ({ roomId }: Room) => `${PEER_TYPE} ${roomId}`;

/** The peer's hex name. */
export function readPeer(state: ChatState, room: Room): string | undefined {
  const encrypted: unknown = room.getAccountData(PEER_TYPE)?.getContent().sealed;
  if (typeof encrypted !== "string") return undefined;
  try {
    return decryptRecord(privateKeysOf(state), recordName(room), encrypted) as string;
  } catch (error) {
    console.warn("[chat-store] this record of a peer is not the account's own:", room.roomId, error);
    return undefined;
  }
}

/** Called for rooms that have changed. A failed record is written when its room changes again. */
export function writePeers(state: ChatState, rooms: readonly Room[]): void {
  for (const room of rooms) {
    const peer = roomOf(state, room.roomId)?.peer;
    if (!peer || written.has(room) || !privateKeysOf(state).length) continue;
    written.add(room);
    if (readPeer(state, room) === peer) continue;
    const write = async () => {
      await sleep(WRITE_INTERVAL_MS, state.closeSignal);
      const sealed = encryptRecord(privateKeysOf(state), recordName(room), peer);
      await state.service.setRoomAccountData(room.roomId, PEER_TYPE, { sealed });
    };
    state.service.runExclusive(PEER_TYPE, write).catch((error: unknown) => {
      written.delete(room);
      if (!state.closeSignal.aborted) console.warn("[chat-store] peer not recorded:", room.roomId, error);
    });
  }
}
