/**
 * Replaces emoji by pictures of them, which the system's own font draws. The pattern stands inside: older web views don't
 * know its flag, and would drop the whole script. They show the emoji themselves.
 */
export function emojiPictures(html: string): string {
  if (!("unicodeSets" in RegExp.prototype)) return html;
  return html.replace(/\p{RGI_Emoji}/gv, (emoji) => {
    const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 10 10"><text y="8.5" font-size="8">${emoji}</text></svg>`;
    return `<img class="emoji" alt="${emoji}" src="data:image/svg+xml,${encodeURIComponent(drawing)}">`;
  });
}
