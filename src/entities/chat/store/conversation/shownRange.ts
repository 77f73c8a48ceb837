/** Reads the part of a room's stored history that is on screen. Hardly any message is missing in it: see `rangeAround`. */
import type { ContiguousRange } from "#entities/chat/db/index";
import type { ChatDbKit } from "#entities/chat/kit/index";
import type { LocalMessage } from "#entities/chat/types";
import { findCompleteUntil } from "../reading/unreadMessages";
import type { ChatState } from "../state";

/** All of them are read and compared again for each new message. */
export const MAX_SHOWN = 300;
/** Fills a large screen. The list asks for more by itself. */
const FIRST_SHOWN = 30;

export interface ShownRange {
  roomId: string;
  /** The time of the oldest message. Undefined until a screenful of messages is stored. */
  from?: number;
  /** While `from` is undefined, the time of the oldest message on screen. It stays there when new ones arrive. */
  shownFrom?: number;
  /** Infinity to show new messages as they arrive. */
  to: number;
}

export interface ShownMessages {
  range?: ShownRange;
  rows: LocalMessage[];
  /** Own messages that a gap separates from the range: the user expects to see what they have just sent. */
  ownOutside: LocalMessage[];
  /** Whether there are older messages, stored ones or at the server. */
  hasOlder: boolean;
  hasNewer: boolean;
  /** No message is missing between the last read one and this time. */
  completeUntil: number;
}

export const NOTHING_SHOWN: ShownMessages = {
  rows: [],
  ownOutside: [],
  hasOlder: false,
  hasNewer: false,
  completeUntil: 0,
};

/** Own messages after the gap that ends the range, else the unsent ones in the gap before it. */
async function findOwnOutside(
  { accountAddress }: ChatState,
  { messages }: ChatDbKit,
  { roomId, to }: ShownRange,
  { after, upTo, gapAfter = after }: ContiguousRange,
): Promise<LocalMessage[]> {
  if (to < Infinity) return [];
  if (upTo < Infinity) return messages.getMessagesOf(accountAddress.value ?? "", roomId, upTo);
  if (gapAfter === after) return [];
  const unsent = await messages.getPendingMessages(roomId);
  return unsent.filter(({ timestamp }) => timestamp > gapAfter && timestamp <= after);
}

/** Reads all in one transaction: `completeUntil` must not miss a gap before messages that arrive in the meantime. */
export async function readRange(state: ChatState, range?: ShownRange): Promise<ShownMessages> {
  const kit = state.chatDbKitRef.value;
  if (!range || !kit) return { ...NOTHING_SHOWN, range };
  const { rooms, syncState, messages } = kit.db;
  return await kit.db.transaction("r", [rooms, syncState, messages], async () => readMessages(state, kit, range));
}

async function readMessages(state: ChatState, kit: ChatDbKit, range: ShownRange): Promise<ShownMessages> {
  const { roomId, from } = range;
  const [completeUntil, contiguous] = await Promise.all([
    findCompleteUntil(state, roomId),
    kit.history.rangeAround(roomId, from, true),
  ]);
  const shown =
    from === undefined
      ? await readFirst(state, kit, range, contiguous)
      : await readFrom(state, kit, range, from, contiguous);
  return { range, completeUntil, ...shown };
}

type ShownRows = Omit<ShownMessages, "range" | "completeUntil">;

/** For a room that was just opened: reads the newest messages. Sets `range.from` once they fill the screen, or the room has no others. */
async function readFirst(
  state: ChatState,
  kit: ChatDbKit,
  range: ShownRange,
  contiguous: ContiguousRange,
): Promise<ShownRows> {
  const { roomId } = range;
  const { messages } = kit;
  const newest = await messages.getMessages(roomId, FIRST_SHOWN, undefined, contiguous.after);
  const { shownFrom = Infinity } = range;
  const hasShownOlder = shownFrom > contiguous.after && shownFrom < newest[0]?.timestamp;
  const rows = hasShownOlder ? await messages.getMessagesBetween(roomId, shownFrom, Infinity, MAX_SHOWN) : newest;
  range.shownFrom = rows[0]?.timestamp;
  const isFull = rows.length >= FIRST_SHOWN;
  if (isFull || !contiguous.hasGapBefore) range.from = isFull ? rows[0].timestamp : 0;
  const ownOutside = await findOwnOutside(state, kit, range, contiguous);
  return { rows, ownOutside, hasOlder: isFull || contiguous.hasGapBefore, hasNewer: false };
}

/** Reads the messages from a time on. If that lies in a gap, `range.from` is moved to the end of the gap. */
async function readFrom(
  state: ChatState,
  kit: ChatDbKit,
  range: ShownRange,
  from: number,
  contiguous: ContiguousRange,
): Promise<ShownRows> {
  const { roomId } = range;
  const { messages } = kit;
  range.from = Math.max(from, contiguous.after + 1);
  const upTo = Math.min(range.to, contiguous.upTo);
  const [rows, older, ownOutside] = await Promise.all([
    messages.getMessagesBetween(roomId, range.from, upTo, MAX_SHOWN + 1),
    messages.getMessages(roomId, 1, range.from, contiguous.after),
    findOwnOutside(state, kit, range, contiguous),
  ]);
  return {
    rows: rows.slice(0, MAX_SHOWN),
    ownOutside,
    hasOlder: older.length > 0 || contiguous.hasGapBefore,
    hasNewer: upTo < Infinity || rows.length > MAX_SHOWN,
  };
}
