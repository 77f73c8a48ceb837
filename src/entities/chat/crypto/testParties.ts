/** People with real key pairs who share one room, for the tests of encryption. */
import "#shared/lib/loading/polyfills";
import { secp256k1 } from "@noble/curves/secp256k1.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import type { IRoomEvent, Room } from "matrix-js-sdk";
import { matrixId } from "#entities/chat/identifiers";
import { Hcrypto } from "./hcrypto";
import type { HcryptoRoom } from "./hcryptoRoom";
import type { EncryptedContent, MemberKeys, RawEvent, RoomService } from "./types";

const ROOM_ID = "!room:server";

interface StateEvent extends RawEvent {
  type: string;
  state_key: string;
  sender: string;
  event_id: string;
  content: Record<string, unknown>;
  ts: number;
}

export interface Party {
  id: string;
  hcrypto: Hcrypto;
  room: HcryptoRoom;
}

interface JoinOptions {
  live?: boolean;
  keySeed?: string;
  service?: RoomService;
}

export class TestRoom {
  readonly profiles = new Map<string, MemberKeys>();
  /** The requested ids, one list for each request. */
  readonly profileRequests: string[][] = [];
  state: StateEvent[] = [];
  readonly history: StateEvent[] = [];
  #lastEvent = 0;

  constructor(readonly isDirect: boolean) {}

  setState(type: string, stateKey: string, sender: string, content: Record<string, unknown>): string {
    const ts = ++this.#lastEvent;
    const event = { type, state_key: stateKey, sender: matrixId(sender), event_id: `$${ts}`, content, ts };
    this.history.push(event);
    this.state = this.state.filter((old) => old.type !== type || old.state_key !== stateKey).concat(event);
    return event.event_id;
  }

  setMembership(id: string, membership: string): void {
    this.setState("m.room.member", matrixId(id), id, { membership });
  }

  /**
   * Joins the room. Without `live`, the client does not see later changes of it. With a `service`, that service
   * provides the room, and this object only the profiles.
   */
  async join(id: string, { live = true, keySeed = id, service }: JoinOptions = {}): Promise<Party> {
    const secrets = Array.from({ length: 12 }, (_, i) => sha256(utf8ToBytes(`${keySeed}${i}`)));
    const keys = secrets.map((secret) => bytesToHex(secp256k1.getPublicKey(secret)));
    const former = this.profiles.get(id);
    this.profiles.set(id, { id, keys, source: { id: former?.source?.id ?? this.profiles.size + 1 } });
    this.setMembership(id, "join");

    const seen = this.state;
    const history = this.history;
    service ??= {
      async *fetchAllEvents(_roomId, filter) {
        yield* history.filter(({ sender }) => sender === filter.sender).toReversed() as unknown as IRoomEvent[];
      },
      getRoom: () => clientRoom(live ? this.state : seen),
      sendStateEvent: async (_room, type, content, stateKey) => ({
        event_id: this.setState(type, stateKey ?? "", id, structuredClone(content)),
      }),
    };
    const hcrypto = new Hcrypto(service);
    hcrypto.init({
      userinfo: { id, keys },
      private: secrets.map((secret, i) => {
        const pair = { privateKey: secret, publicKey: secp256k1.getPublicKey(secret) };
        return { pair, public: keys[i], private: secret };
      }),
    });
    hcrypto.setHelpers({
      getUsersInfo: async (ids) => {
        this.profileRequests.push(ids);
        return ids.map((wanted) => this.profiles.get(wanted) ?? { id: wanted, keys: [] });
      },
      isTetatetChat: () => this.isDirect,
    });
    const room = await hcrypto.addRoom({ roomId: ROOM_ID });
    return { id, hcrypto, room };
  }
}

let messages = 0;
/** The event of a message as its recipients get it. */
export const eventOf = (sender: string, content: EncryptedContent) => ({
  event_id: `$message${++messages}`,
  sender: matrixId(sender),
  content: content as Record<string, unknown>,
});

export async function say(from: Party, text: string, ...to: Party[]): Promise<string[]> {
  const event = eventOf(from.id, await from.room.encryptEvent(text));
  return await Promise.all(to.map(async (reader) => (await reader.room.decryptEvent(event)).body));
}

function clientRoom(state: StateEvent[]): Room {
  const events = state.map((event) => ({
    getId: () => event.event_id,
    getTs: () => event.ts,
    getSender: () => event.sender,
    getStateKey: () => event.state_key,
    getContent: () => event.content,
    event,
    type: event.type,
  }));
  const getStateEvents = (type: string, stateKey?: string) =>
    stateKey === undefined
      ? events.filter((event) => event.type === type)
      : (events.find((event) => event.type === type && event.getStateKey() === stateKey) ?? null);
  const joined = () => state.filter((event) => event.content.membership === "join").length;
  const stub = {
    roomId: ROOM_ID,
    getJoinedMemberCount: joined,
    currentState: { getStateEvents },
    oldState: { getStateEvents },
  };
  return stub as unknown as Room;
}
