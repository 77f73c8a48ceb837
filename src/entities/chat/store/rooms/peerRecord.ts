/**
 * Who the other one in a conversation of two is, as the account's data of the room has it: a new device knows it from there,
 * whatever has been made of the room's name and alias since. Sealed, so that the server can't name another.
 */
import type { Room } from "matrix-js-sdk";
import { decryptRecord, encryptRecord } from "#entities/chat/crypto/index";
import { PEER_TYPE } from "#entities/chat/matrix/index";
import { sleep } from "#shared/lib/async/timeout";
import { privateKeysOf } from "../people/aliasRecord";
import type { ChatState } from "../state";
import { roomOf } from "./roomMirror";

/** After days away there may be hundreds to write, and what the person does goes first. */
const PAUSE_MS = 500;

const written = new WeakSet<Room>();

/** A record of one room says nothing of another. */
const recordName = ({ roomId }: Room) => `${PEER_TYPE} ${roomId}`;

/** The other one's hex name. */
export function readPeer(state: ChatState, room: Room): string | undefined {
  const sealed: unknown = room.getAccountData(PEER_TYPE)?.getContent().sealed;
  if (typeof sealed !== "string") return undefined;
  try {
    return decryptRecord(privateKeysOf(state), recordName(room), sealed) as string;
  } catch (error) {
    console.warn("[chat-store] this record of a peer is not the account's own:", room.roomId, error);
    return undefined;
  }
}

/** Once for each room in which something happens. What fails is tried when something happens there again. */
export function writePeers(state: ChatState, rooms: readonly Room[]): void {
  for (const room of rooms) {
    const peer = roomOf(state, room.roomId)?.peer;
    if (!peer || written.has(room) || !privateKeysOf(state).length) continue;
    written.add(room);
    if (readPeer(state, room) === peer) continue;
    const write = async () => {
      await sleep(PAUSE_MS, state.closeSignal);
      const sealed = encryptRecord(privateKeysOf(state), recordName(room), peer);
      await state.service.setRoomAccountData(room.roomId, PEER_TYPE, { sealed });
    };
    state.service.runExclusive(PEER_TYPE, write).catch((error: unknown) => {
      written.delete(room);
      if (!state.closeSignal.aborted) console.warn("[chat-store] peer not recorded:", room.roomId, error);
    });
  }
}
