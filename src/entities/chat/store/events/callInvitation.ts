/** Finds the invitation to a call that has ended: only this event names the caller. */
import { liveTimelineEvents, rawEventOf, type RawEvent } from "../clientRoom";
import type { ChatState } from "../state";

/** Requests under way, by room: a page of history may have many calls. */
const requests = new WeakMap<ChatState, Map<string, Promise<RawEvent[]>>>();
const MAX_OLDER_INVITATIONS = 100;

/** Loads the invitations of all later calls, and some older ones: other calls of the same page share the request. */
async function fetchInvitations({ service }: ChatState, roomId: string, end: RawEvent): Promise<RawEvent[]> {
  const invitations: RawEvent[] = [];
  let older = 0;
  for await (const event of service.fetchAllEvents(roomId, { type: "m.call.invite" })) {
    invitations.push(event);
    if (event.origin_server_ts <= end.origin_server_ts! && ++older >= MAX_OLDER_INVITATIONS) break;
  }
  return invitations;
}

function fetchInvitationsOnce(state: ChatState, roomId: string, end: RawEvent): Promise<RawEvent[]> {
  const rooms = requests.get(state) ?? new Map<string, Promise<RawEvent[]>>();
  requests.set(state, rooms);
  const request = rooms.get(roomId) ?? fetchInvitations(state, roomId, end).finally(() => rooms.delete(roomId));
  rooms.set(roomId, request);
  return request;
}

export const isInvitationTo =
  ({ content: call }: RawEvent) =>
  ({ type, content }: RawEvent): boolean =>
    type === "m.call.invite" && content?.call_id === call?.call_id;

/** `nearby` are events that may include the invitation. Throws if the server is needed and can't be reached. */
export async function findInvitation(
  state: ChatState,
  end: RawEvent,
  roomId: string,
  nearby: RawEvent[],
): Promise<RawEvent | undefined> {
  const isInvitation = isInvitationTo(end);
  const room = state.service.getRoom(roomId);
  const known = nearby.find(isInvitation) ?? (room && liveTimelineEvents(room).map(rawEventOf).find(isInvitation));
  return known ?? (await fetchInvitationsOnce(state, roomId, end)).find(isInvitation);
}
