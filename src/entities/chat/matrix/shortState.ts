/**
 * Anybody can invite, and give the group a description of many thousand letters, or tell as much in place of a name. The
 * library would store all that and read it at each start: so it is cut as it arrives.
 */
import type { IndexedDBStore } from "matrix-js-sdk";
import type { IRooms } from "matrix-js-sdk/lib/sync-accumulator";

/** Twice as long as a description can be written here. */
const LONGEST = 1000;
const MOST = 100;
const DEEPEST = 3;

/** Of a group that somebody has joined, they say no more than what is shown. */
const SHOWN_ONLY = /^m\.room\.(name|topic|avatar|member)$/;

interface StateEvent {
  type: string;
  content: object;
  unsigned?: { prev_content?: object };
}

/** Private in the library's types. */
interface Backend {
  syncAccumulator?: { inviteRooms: IRooms["invite"] };
}

function shorten(value: unknown, depth = 0): unknown {
  if (typeof value === "string") return value.slice(0, LONGEST);
  if (typeof value !== "object" || value === null) return value;
  if (depth > DEEPEST) return undefined;
  if (Array.isArray(value)) return value.slice(0, MOST).map((one) => shorten(one, depth + 1));
  const fields = Object.entries(value).slice(0, MOST);
  return Object.fromEntries(fields.map(([name, one]) => [name.slice(0, LONGEST), shorten(one, depth + 1)]));
}

function shortenEvents(events: StateEvent[] = []): void {
  for (const event of events) {
    event.content = shorten(event.content ?? {}) as object;
    if (event.unsigned?.prev_content) event.unsigned.prev_content = shorten(event.unsigned.prev_content) as object;
  }
}

function shortenInvitations(invitations: Partial<IRooms["invite"]> = {}): void {
  for (const invitation of Object.values(invitations)) shortenEvents(invitation?.invite_state?.events);
}

export function keepStateShort(store: IndexedDBStore): void {
  const { setSyncData, startup } = store;
  store.startup = async () => {
    await startup.call(store);
    shortenInvitations((store.backend as Backend).syncAccumulator?.inviteRooms); // those of earlier versions
  };
  store.setSyncData = async (news) => {
    shortenInvitations(news.rooms?.invite);
    for (const room of Object.values(news.rooms?.join ?? {}))
      for (const part of [room.state, room["org.matrix.msc4222.state_after"], room.timeline])
        shortenEvents(part?.events.filter(({ type }) => SHOWN_ONLY.test(type)));
    await setSyncData(news);
  };
}
