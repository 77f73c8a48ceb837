/** Events that are known only from push notifications. They count as unread until the client has them. */
import type { ChatState } from "../state";

export async function countPushedEvents(state: ChatState, roomId: string): Promise<number> {
  const { pushedEvents } = state.reading;
  const pushed = pushedEvents.get(roomId);
  if (!pushed) return 0;
  const stored = (await state.chatDbKitRef.value?.messages.getByEventIds(roomId, [...pushed])) ?? [];
  for (const { eventId } of stored) pushed.delete(eventId!);
  for (const eventId of pushed) if (state.service.getRoom(roomId)?.findEventById(eventId)) pushed.delete(eventId);
  if (!pushed.size) pushedEvents.delete(roomId);
  return pushed.size;
}

/** The first sync of a client includes them in the server's count. */
export const clearPushedEvents = ({ reading }: ChatState): void => reading.pushedEvents.clear();

/** For a room in which the sync has skipped events: the pushed ones may be among them. */
export const removePushedEvents = ({ reading }: ChatState, roomId: string): void =>
  void reading.pushedEvents.delete(roomId);
