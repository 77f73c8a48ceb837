const pageMode = globalThis as { _SEO?: unknown; _SEOuri?: string };

/** The text between the first question mark and the next one. */
const queryOf = (address: string): string => address.split("?")[1] ?? "";

/**
 * Parses the parameters of a query, or with `split` those of a whole URL. By default, it reads the page's own address. "!!" in a
 * value stands for "&". A query that consists only of letters and digits is returned unchanged.
 */
export function parameters(address?: string, split = false): Record<string, string> | string {
  const query = address ? (split ? queryOf(address) : address) : pageQuery();
  if (!query) return {};
  if (/^[a-z\d]+$/i.test(query)) return query;
  const pairs = query.split("&").map((piece) => {
    const end = piece.indexOf("=");
    return end < 0 ? [piece, ""] : [piece.slice(0, end), tryDecode(piece.slice(end + 1).replaceAll("!!", "&"))];
  });
  return Object.fromEntries(pairs);
}

function pageQuery(): string {
  return pageMode._SEO ? queryOf(pageMode._SEOuri ?? "") : location.search.slice(1);
}

function tryDecode(value: string): string {
  try {
    return decodeURI(value);
  } catch {
    return value;
  }
}
