import { searchText } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";
import { fold } from "#shared/lib/text/format";

/** Cuts the start of a long text, so that the match is visible in one line after at most `lead` characters. */
function excerpt(text: string, found: string, lead = 30): string {
  const index = fold(text).indexOf(fold(found.trim()));
  if (index <= lead) return text;
  const gap = text.slice(index - lead, index).search(/\s/);
  return `…${text.slice(gap < 0 ? index : index - lead + gap + 1)}`;
}

/** Text of a search result. A match that the message's preview doesn't contain is shown before it, as with payments. */
export function resultText(message: DisplayMessage, preview: string, found: string, lead?: number): string {
  const searchedText = fold(found.trim());
  const hasMatch = (text: string) => fold(text).includes(searchedText);
  const line = hasMatch(preview) ? undefined : searchText(message).split("\n").find(hasMatch);
  return excerpt(line ? `${line} · ${preview}` : preview, found, lead);
}
