/**
 * Servers return a captcha as markup. It is converted to the URL of an image, in which scripts and requests are disabled.
 * Returns null if the markup contains no picture.
 */
export function captchaPicture(markup: string): string | null {
  if (markup.startsWith("data:image/")) return markup;
  // `DOMParser` creates an inert document
  const picture = new DOMParser().parseFromString(markup, "text/html").querySelector("svg, img");
  if (!picture) return null;
  if (picture instanceof HTMLImageElement) return picture.src.startsWith("data:image/") ? picture.src : null;
  return `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(picture))}`;
}
