import type { HomeserverSettings } from "./controls.ts";
import type { Push, Pusher } from "./pushers.ts";
import type { PushRules } from "./pushRules.ts";
import { addEvent, newRoom, type Content, type Room, type RoomEvent } from "./room.ts";

export type { Content } from "./room.ts";

/** Account data with the position of its last change. */
export type AccountData = Map<string, { content: Content; position: number }>;

export interface User {
  id: string;
  passwordHash: string;
  salt: string;
  deactivated: boolean;
  displayname: string;
  avatarUrl?: string;
  /** Definitions of sync filters as JSON; the index is the filter's id. */
  filters: string[];
  accountData: AccountData;
  roomData: Map<string, AccountData>;
  pushRules: PushRules;
  pushRulesPosition: number;
  pushers: Pusher[];
  /** Unread events that notify, per room, oldest first. */
  unread: Map<string, { position: number; highlight: boolean }[]>;
  forgotten: Set<string>;
}

export interface Session {
  userId: string;
  deviceId: string;
  expires?: number;
  refreshToken?: string;
}

export interface Media {
  type: string;
  name?: string;
  /** The bytes in base64. */
  data: string;
}

/** After a crash, the stored state can be older than the clients' sync tokens. The gap keeps their positions from being reused. */
const RESTART_GAP = 10_000;

/** All data of the server, in memory. Each change gets the next `position`, and sync tokens are positions. */
export class Store {
  position = 0;
  readonly users = new Map<string, User>();
  readonly sessions = new Map<string, Session>();
  readonly rooms = new Map<string, Room>();
  readonly aliases = new Map<string, { roomId: string; creator: string }>();
  readonly media = new Map<string, Media>();
  /** Notifications in the push gateway that no test has fetched yet. */
  pushes: Push[] = [];
  /** Rooms in which a user has a member event. */
  readonly roomsOf = new Map<string, Set<Room>>();
  /** The server name in ids, which must not change later. */
  name = "";
  readonly settings: HomeserverSettings;
  private readonly waiting = new Map<string, Set<() => void>>();

  constructor(settings: HomeserverSettings) {
    this.settings = settings;
  }

  /** Wakes the long polls that wait for a change of these users or rooms. */
  wake(ids: Iterable<string>) {
    for (const id of ids) for (const resolve of this.waiting.get(id) ?? []) resolve();
  }

  /** Resolves at the next change for this user or room, after a timeout, or when the connection is closed. */
  waitForChange(id: string, milliseconds: number, closed: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      const waiting = this.waiting.get(id) ?? new Set();
      this.waiting.set(id, waiting);
      const done = () => {
        clearTimeout(timer);
        waiting.delete(done);
        if (!waiting.size) this.waiting.delete(id);
        closed.removeEventListener("abort", done);
        resolve();
      };
      const timer = setTimeout(done, milliseconds);
      waiting.add(done);
      closed.addEventListener("abort", done);
      if (closed.aborted) done();
    });
  }

  addEvent(room: Room, event: RoomEvent) {
    addEvent(room, event);
    if (event.type !== "m.room.member") return;
    const rooms = this.roomsOf.get(event.state_key!) ?? new Set();
    this.roomsOf.set(event.state_key!, rooms.add(room));
  }

  snapshot(): Content {
    const { name, position, users, sessions, aliases, media } = this;
    const rooms = [...this.rooms.values()].map(({ id, version, events, receipts }) => ({
      id,
      version,
      events,
      receipts,
    }));
    const state = { name, position, users, sessions, aliases, media, rooms };
    return JSON.parse(JSON.stringify(state, (_key, value) => pack(value)));
  }

  restore(snapshot: Content) {
    const state = JSON.parse(JSON.stringify(snapshot), (_key, value) => unpack(value));
    this.name = state.name;
    this.position = state.position + RESTART_GAP;
    for (const part of ["users", "sessions", "aliases", "media"] as const)
      for (const [key, value] of state[part]) (this[part] as Map<string, unknown>).set(key, value);
    for (const { id, version, events, receipts } of state.rooms) {
      const room = newRoom(id, version);
      for (const event of events) this.addEvent(room, event);
      room.receipts = receipts;
      for (const { position } of room.receipts.values()) room.position = Math.max(room.position, position);
      this.rooms.set(id, room);
    }
  }
}

// JSON has neither maps nor sets. Both are stored as an object with one field, "$map" or "$set".
function pack(value: unknown) {
  if (value instanceof Map) return { $map: [...value] };
  return value instanceof Set ? { $set: [...value] } : value;
}

function unpack(value: unknown) {
  if (typeof value !== "object" || value === null || Object.keys(value).length !== 1) return value;
  const { $map, $set } = value as { $map?: [unknown, unknown][]; $set?: unknown[] };
  if (Array.isArray($map)) return new Map($map);
  return Array.isArray($set) ? new Set($set) : value;
}
