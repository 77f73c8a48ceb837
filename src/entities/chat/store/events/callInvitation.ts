/** Who has called, only the invitation to a call tells, never its end. */
import { liveTimelineEvents, rawEventOf, type RawEvent } from "../clientRoom";
import type { ChatState } from "../state";

/** Invitations by room, while the server is asked for them: a page of history may have many calls. */
const asked = new WeakMap<ChatState, Map<string, Promise<RawEvent[]>>>();
const MAX_ASKED_FOR = 100;

/** From the newest back to well before the end of a call, however many calls there were since. */
async function askForInvitations({ service }: ChatState, roomId: string, end: RawEvent): Promise<RawEvent[]> {
  const invitations: RawEvent[] = [];
  let older = 0;
  for await (const event of service.eventsFrom(undefined, roomId, "m.call.invite")) {
    invitations.push(event);
    if (event.origin_server_ts <= end.origin_server_ts! && ++older >= MAX_ASKED_FOR) break;
  }
  return invitations;
}

function invitationsIn(state: ChatState, roomId: string, end: RawEvent): Promise<RawEvent[]> {
  const rooms = asked.get(state) ?? new Map<string, Promise<RawEvent[]>>();
  asked.set(state, rooms);
  const asking = rooms.get(roomId) ?? askForInvitations(state, roomId, end).finally(() => rooms.delete(roomId));
  rooms.set(roomId, asking);
  return asking;
}

export const isInvitationTo =
  ({ content: call }: RawEvent) =>
  ({ type, content }: RawEvent): boolean =>
    type === "m.call.invite" && content?.call_id === call?.call_id;

/** `nearby`: events among which it may stand. Throws when it is not there and the server can't be asked. */
export async function findInvitation(
  state: ChatState,
  end: RawEvent,
  roomId: string,
  nearby: RawEvent[],
): Promise<RawEvent | undefined> {
  const isIt = isInvitationTo(end);
  const room = state.service.getRoom(roomId);
  const known = nearby.find(isIt) ?? (room && liveTimelineEvents(room).map(rawEventOf).find(isIt));
  return known ?? (await invitationsIn(state, roomId, end)).find(isIt);
}
