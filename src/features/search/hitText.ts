import { searchText } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";
import { fold } from "#shared/lib/text/format";

/** Of a long text: the part that begins at most `lead` characters before what was found, so that one line shows it. */
function excerpt(text: string, found: string, lead = 30): string {
  const place = fold(text).indexOf(fold(found.trim()));
  if (place <= lead) return text;
  const gap = text.slice(place - lead, place).search(/\s/);
  return `…${text.slice(gap < 0 ? place : place - lead + gap + 1)}`;
}

/** What tells of a found message. Words that its preview leaves out, as those of a payment, come before it. */
export function hitText(message: DisplayMessage, preview: string, found: string, lead?: number): string {
  const wanted = fold(found.trim());
  const holds = (text: string) => fold(text).includes(wanted);
  const line = holds(preview) ? undefined : searchText(message).split("\n").find(holds);
  return excerpt(line ? `${line} · ${preview}` : preview, found, lead);
}
