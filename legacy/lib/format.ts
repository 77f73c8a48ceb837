/** Shortens texts. */

const VOID_TAGS = ["br", "img"];
const TAG = /<(\/?)([a-z!?][^\s/<>]*)[^<>]*>?/iy;

/**
 * Cuts an HTML text after `length` visible characters, or after `rows` lines. Open tags are closed in the order in which they
 * were opened.
 */
export function trimHtml(html: string, length: number, rows = 0): string {
  const openTags: string[] = [];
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
      if (name) openTags.push(name);
    } else if (openTags.includes(name)) {
      openTags.splice(openTags.indexOf(name), 1);
    }
  }
  if (position >= html.length) return html;
  const start = html.slice(0, position).replace(/[\uD800-\uDBFF]$/, ""); // removes half of a surrogate pair
  const endTags = openTags.filter((name) => !VOID_TAGS.includes(name)).map((name) => `</${name}>`);
  return `${start}...${endTags.join("")}`;
}

/** Returns the text of an HTML fragment. Nothing in it is loaded or executed. */
export function decodeEntities(html: string): string {
  const template = document.createElement("template");
  template.innerHTML = html;
  return template.content.textContent;
}

/** Cuts a text between words. With `atWord` false, it may cut within a word. */
export function truncateString(text: string, length: number, atWord = true): string {
  if (!text || text.length <= length) return text;
  const start = text.slice(0, length - 1);
  const piece = atWord ? start.slice(0, Math.max(start.lastIndexOf(" "), 0)) : start;
  return `${decodeEntities(piece).replace(/[,.\s]$/, "")}...`;
}

/** Only the last third stays readable. */
export const hideString = (text: string): string =>
  text.replace(/[^]/g, (character, i: number) => (i < 0.666 * text.length ? "*" : character));
