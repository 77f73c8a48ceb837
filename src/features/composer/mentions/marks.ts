/**
 * Mentions in a text that is being written. The text field shows only "@Anna", so a mark stores the position and the member.
 * Positions are UTF-16 code units, as in the field's selection.
 */
import { MENTION_PATTERN } from "#entities/chat/messages/index";

export interface Mark {
  start: number;
  /** What the field shows, with the "@". */
  shown: string;
  /** What is sent in its place. */
  sent: string;
}

const MAX_NAME_LENGTH = 50;

/** Makes one word of the name. A name without letters is replaced by the beginning of the member's id. */
export function mentionName(name: string, hexId: string): string {
  const word = name.replace(/\s+/g, "_").replace(/[^\p{L}\p{M}\p{Join_C}\p{N}_][\p{M}\p{Join_C}]*/gu, "");
  return [...word].slice(0, MAX_NAME_LENGTH).join("") || hexId.slice(0, 8);
}

/** Moves the marks after a change of the text. Where the change overlaps a mark, the text is sent as typed. */
export function moveMarks(marks: Mark[], before: string, after: string): Mark[] {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let tail = 0;
  while (tail < shorter - start && before.at(-1 - tail) === after.at(-1 - tail)) tail++;
  const end = before.length - tail;
  return marks.flatMap((mark) => {
    if (mark.start + mark.shown.length <= start) return mark;
    return mark.start >= end ? { ...mark, start: mark.start + after.length - before.length } : [];
  });
}

/** Replaces the names by the form that is sent. */
export function withMentions(text: string, marks: Mark[]): string {
  let position = 0;
  let result = "";
  for (const { start, shown, sent } of [...marks].sort((a, b) => a.start - b.start)) {
    if (start < position || !text.startsWith(shown, start)) continue;
    result += text.slice(position, start) + sent;
    position = start + shown.length;
  }
  return result + text.slice(position);
}

/** Converts a sent text back for the text field, as when it is edited. */
export function readMentions(sent: string, nameOf: (hexId: string) => string): { text: string; marks: Mark[] } {
  const marks: Mark[] = [];
  let text = "";
  let position = 0;
  for (const match of sent.matchAll(MENTION_PATTERN)) {
    text += sent.slice(position, match.index);
    const shown = `@${mentionName(nameOf(match[1]), match[1])}`;
    marks.push({ start: text.length, shown, sent: match[0] });
    text += shown;
    position = match.index + match[0].length;
  }
  return { text: text + sent.slice(position), marks };
}
