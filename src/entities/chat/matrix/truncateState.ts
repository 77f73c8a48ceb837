/**
 * Truncates the names and descriptions of rooms and people: the library stores them, and reads all of them at each
 * start.
 */
import { MAX_NAME_LENGTH } from "#entities/platform/maxNameLength";

/** Twice as long as a description that can be written here. */
const MAX_TEXT_LENGTH = 1000;
const NAME_FIELDS = new Set(["name", "displayname"]);
const MAX_FIELDS = 100;
const MAX_DEPTH = 3;

/** State of a joined room that is only shown. Other state, such as power levels, has to stay complete. */
const SHOWN_STATE = /^m\.room\.(name|topic|avatar|member)$/;

interface StateEvent {
  type?: unknown;
  content?: unknown;
  unsigned?: unknown;
}

function truncate(value: unknown, maxLength = MAX_TEXT_LENGTH, depth = 0): unknown {
  if (typeof value === "string") return value.slice(0, maxLength);
  if (typeof value !== "object" || value === null) return value;
  if (depth > MAX_DEPTH) return undefined;
  if (Array.isArray(value)) return value.slice(0, MAX_FIELDS).map((item) => truncate(item, maxLength, depth + 1));
  const fields = Object.entries(value).slice(0, MAX_FIELDS);
  return Object.fromEntries(
    fields.map(([name, field]) => [
      name.slice(0, MAX_TEXT_LENGTH),
      truncate(field, NAME_FIELDS.has(name) ? MAX_NAME_LENGTH : MAX_TEXT_LENGTH, depth + 1),
    ]),
  );
}

/** `isInvitation`: the state comes with an invitation, where all of it is only shown. */
export function truncateState<T extends StateEvent>(events: T[], isInvitation = false): T[] {
  for (const event of events) {
    if (!isInvitation && !SHOWN_STATE.test(String(event.type))) continue;
    event.content = truncate(event.content ?? {});
    const unsigned = event.unsigned as { prev_content?: unknown } | undefined;
    if (unsigned?.prev_content) unsigned.prev_content = truncate(unsigned.prev_content);
  }
  return events;
}
