/**
 * Mentions in a text that is still being written. The field shows "@Anna"; a mark beside the text knows which member is meant,
 * and moves with it. Positions are UTF-16 code units, as the field counts them.
 */
import { MENTION_PATTERN } from "#entities/chat/messages/index";

export interface Mark {
  start: number;
  /** What the field shows, with the "@". */
  shown: string;
  /** What is sent in its place. */
  sent: string;
}

const NAME_LENGTH = 50;

/** The name as one word; for one without letters the beginning of the member's id. */
export function safeName(name: string, hexId: string): string {
  const word = name.replace(/\s+/g, "_").replace(/[^\p{L}\p{M}\p{Join_C}\p{N}_][\p{M}\p{Join_C}]*/gu, "");
  return [...word].slice(0, NAME_LENGTH).join("") || hexId.slice(0, 8);
}

/** The marks after a change of the text. One that the change has touched is gone: its words go out as typed. */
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

/** The text as it is sent. */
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

/** A text that was sent, as the field shows it again. */
export function readMentions(sent: string, nameOf: (hexId: string) => string): { text: string; marks: Mark[] } {
  const marks: Mark[] = [];
  let text = "";
  let position = 0;
  for (const match of sent.matchAll(MENTION_PATTERN)) {
    text += sent.slice(position, match.index);
    const shown = `@${safeName(nameOf(match[1]), match[1])}`;
    marks.push({ start: text.length, shown, sent: match[0] });
    text += shown;
    position = match.index + match[0].length;
  }
  return { text: text + sent.slice(position), marks };
}
