/** Of a long text: the part that begins at most `lead` characters before what was found, so that one line shows it. */
export function excerpt(text: string, found: string, lead = 30): string {
  const place = text.toLowerCase().indexOf(found.trim().toLowerCase());
  if (place <= lead) return text;
  const gap = text.slice(place - lead, place).search(/\s/);
  return `…${text.slice(gap < 0 ? place : place - lead + gap + 1)}`;
}
