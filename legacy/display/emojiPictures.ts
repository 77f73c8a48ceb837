/**
 * Replaces emoji by pictures that are drawn with the system's font. The regular expression is created only here, since older
 * web views don't support its flag and would fail to load the script. They show the emoji as text.
 */
export function emojiPictures(html: string): string {
  if (!("unicodeSets" in RegExp.prototype)) return html;
  return html.replace(/\p{RGI_Emoji}/gv, (emoji) => {
    const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 10 10"><text y="8.5" font-size="8">${emoji}</text></svg>`;
    return `<img class="emoji" alt="${emoji}" src="data:image/svg+xml,${encodeURIComponent(drawing)}">`;
  });
}
