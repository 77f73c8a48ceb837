/** Texts shortened for display. */

const VOID_TAGS = ["br", "img"];
const TAG = /<(\/?)([a-z!?][^\s/<>]*)[^<>]*>?/iy;

/**
 * Cuts an HTML text after so many visible characters (16-bit units), and after so many lines when `rows` is given. Tags
 * that are open there are closed, the first opened first.
 */
export function trimHtml(html: string, length: number, rows = 0): string {
  const open: string[] = [];
  let [position, visible, lines] = [0, 0, 0];
  while (position < html.length && visible < length && (!rows || lines < rows)) {
    TAG.lastIndex = position;
    const [tag, slash, name] = TAG.exec(html) ?? [];
    position += tag?.length ?? 1;
    if (!tag) {
      const character = html[position - 1];
      if (character === "\n") lines++;
      if (character !== ">") visible++;
    } else if (!slash) {
      if (name) open.push(name);
    } else if (open.includes(name)) {
      open.splice(open.indexOf(name), 1);
    }
  }
  if (position >= html.length) return html;
  const start = html.slice(0, position).replace(/[\uD800-\uDBFF]$/, ""); // half of an emoji
  const ends = open.filter((name) => !VOID_TAGS.includes(name)).map((name) => `</${name}>`);
  return `${start}...${ends.join("")}`;
}

/** The text of markup, which is read without loading or running anything. */
export function decodeEntities(html: string): string {
  const template = document.createElement("template");
  template.innerHTML = html;
  return template.content.textContent;
}

/** Cuts a text at a blank, or with `atWord` false anywhere. */
export function truncateString(text: string, length: number, atWord = true): string {
  if (!text || text.length <= length) return text;
  const start = text.slice(0, length - 1);
  const piece = atWord ? start.slice(0, Math.max(start.lastIndexOf(" "), 0)) : start;
  return `${decodeEntities(piece).replace(/[,.\s]$/, "")}...`;
}

/** Leaves the last third to be read. */
export const hideString = (text: string): string =>
  text.replace(/[^]/g, (character, i: number) => (i < 0.666 * text.length ? "*" : character));
