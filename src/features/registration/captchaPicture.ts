/**
 * A captcha comes as markup of a server. It is never put into the page: as the source of an image, nothing in it can run or
 * load. Gives nothing when there is no picture in it.
 */
export function captchaPicture(markup: string): string | null {
  if (markup.startsWith("data:image/")) return markup;
  // a parsed document of its own is inert too
  const picture = new DOMParser().parseFromString(markup, "text/html").querySelector("svg, img");
  if (!picture) return null;
  if (picture instanceof HTMLImageElement) return picture.src.startsWith("data:image/") ? picture.src : null;
  return `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(picture))}`;
}
