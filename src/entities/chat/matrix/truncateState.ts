/**
 * Names and descriptions are cut as they arrive: lists and dialogs show them, and the library stores them and reads
 * them at each start.
 */
import { MAX_NAME_LENGTH } from "#entities/platform/maxNameLength";

/** Twice as long as a description can be written here. */
const LONGEST = 1000;
const NAMES = new Set(["name", "displayname"]);
const MOST = 100;
const DEEPEST = 3;

/** Of a group that somebody has joined, they say no more than what is shown. */
const SHOWN_ONLY = /^m\.room\.(name|topic|avatar|member)$/;

interface StateEvent {
  type?: unknown;
  content?: unknown;
  unsigned?: unknown;
}

function shorten(value: unknown, longest = LONGEST, depth = 0): unknown {
  if (typeof value === "string") return value.slice(0, longest);
  if (typeof value !== "object" || value === null) return value;
  if (depth > DEEPEST) return undefined;
  if (Array.isArray(value)) return value.slice(0, MOST).map((one) => shorten(one, longest, depth + 1));
  const fields = Object.entries(value).slice(0, MOST);
  return Object.fromEntries(
    fields.map(([name, one]) => [
      name.slice(0, LONGEST),
      shorten(one, NAMES.has(name) ? MAX_NAME_LENGTH : LONGEST, depth + 1),
    ]),
  );
}

/** An invitation shows nothing else of its room, so that `all` can be cut. */
export function truncateState<T extends StateEvent>(events: T[], all = false): T[] {
  for (const event of events) {
    if (!all && !SHOWN_ONLY.test(String(event.type))) continue;
    event.content = shorten(event.content ?? {});
    const unsigned = event.unsigned as { prev_content?: unknown } | undefined;
    if (unsigned?.prev_content) unsigned.prev_content = shorten(unsigned.prev_content);
  }
  return events;
}
