/** Older messages of a room: page by page from the home server into the database, where the views find them. */
import type { HistoryHole } from "#entities/chat/db/index";
import type { DisplayMessage } from "#entities/chat/types";
import { applyChange, changesAnotherMessage } from "../events/changedMessages";
import { clearedAtOf } from "./clearedHistory";
import type { RawEvent } from "../clientRoom";
import { readMessage, toIncoming } from "../events/eventMessage";
import { holesOf } from "./findHoles";
import { redact, redactedIdOf } from "../events/redactions";
import { resolveQuotes } from "../events/replyQuotes";
import type { ChatState } from "../state";

/** One that cannot be read does not cost the others. */
export async function tryToRead(
  state: ChatState,
  event: RawEvent,
  roomId: string,
): Promise<DisplayMessage | undefined> {
  try {
    const message = changesAnotherMessage(event) ? undefined : await readMessage(state, event, roomId);
    const { content, deleted, type, fileInfo } = message ?? {};
    return content || deleted || fileInfo || type === "system" ? message : undefined;
  } catch (error) {
    console.warn("[chat-store] event could not be read:", event.event_id, error);
    return undefined;
  }
}

/** `page`: the oldest event first. `isAmidStored`: older messages are stored already, and may have been taken back since. */
async function storeHistory(state: ChatState, roomId: string, page: RawEvent[], isAmidStored: boolean): Promise<void> {
  const kit = state.chatDbKitRef.value;
  const clearedAt = clearedAtOf(state, roomId);
  const events = page.filter((event) => event.origin_server_ts! > clearedAt);
  const read = await Promise.all(events.map((event) => tryToRead(state, event, roomId)));
  const messages = await resolveQuotes(
    state,
    read.filter((message) => message !== undefined),
  );
  if (!kit) return;
  const byId = new Map(events.map((event) => [event.event_id, event]));
  await kit.eventWriter.writeMessages(messages.map((message) => toIncoming(message, byId.get(message.id)!)));
  for (const event of events) {
    if (changesAnotherMessage(event)) await applyChange(state, event, roomId);
    const redactedId = isAmidStored && event.type === "m.room.redaction" && redactedIdOf(event);
    if (redactedId) await redact(state, roomId, redactedId);
  }
}

/** All between the hole's end and `oldest` is here now; nothing older exists when there is no further token. */
const withoutLoaded = (holes: HistoryHole[], loaded: HistoryHole, oldest: number, token?: string): HistoryHole[] =>
  holes.flatMap((hole) => {
    if (hole.before > loaded.before || (token && hole.before <= oldest)) return [hole];
    return token && hole.after <= oldest ? [{ ...hole, before: oldest, token }] : [];
  });

const isRefused = (error: unknown) => [400, 404].includes((error as { httpStatus?: number } | null)?.httpStatus ?? 0);

async function loadPage(state: ChatState, roomId: string, limit: number): Promise<boolean> {
  const kit = state.chatDbKitRef.value;
  const [hole] = kit ? await holesOf(kit, roomId) : [];
  if (!kit || !hole) return false;
  try {
    const page = await state.service.fetchHistory(roomId, hole.token, limit);
    const events = page.events.reverse();
    await storeHistory(state, roomId, events, hole.after > 0);
    const oldest = Math.min(Infinity, ...events.map((event) => event.origin_server_ts));
    await kit.historyHoles.change(roomId, (holes = [hole]) => withoutLoaded(holes, hole, oldest, page.end));
    return true;
  } catch (error) {
    if (!hole.token || !isRefused(error)) throw error;
    // the server no longer knows the place: from the newest event once more
    await kit.historyHoles.change(roomId, (holes = []) =>
      holes.map((other) => (other.token === hole.token ? { after: hole.after, before: Infinity } : other)),
    );
    return loadPage(state, roomId, limit);
  }
}

/**
 * Loads the next page of older messages; gives whether there was anything left to load. Throws when the server cannot be
 * asked. Pages of a room come one after the other, whoever asks for them.
 */
export async function loadOlder(state: ChatState, roomId: string, limit: number): Promise<boolean> {
  const running = state.historyLoads.get(roomId) ?? Promise.resolve();
  const load = running.catch(() => {}).then(() => loadPage(state, roomId, limit));
  state.historyLoads.set(roomId, load);
  try {
    return await load;
  } finally {
    if (state.historyLoads.get(roomId) === load) state.historyLoads.delete(roomId);
  }
}
