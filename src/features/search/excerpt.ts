const LEAD = 12;

/** Of a long text: the part that begins shortly before what was found, so that one line shows it. */
export function excerpt(text: string, found: string): string {
  const place = text.toLowerCase().indexOf(found.trim().toLowerCase());
  if (place <= LEAD) return text;
  const gap = text.slice(place - LEAD, place).search(/\s/);
  return `…${text.slice(gap < 0 ? place : place - LEAD + gap + 1)}`;
}
