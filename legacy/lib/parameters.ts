const pageMode = globalThis as { _SEO?: unknown; _SEOuri?: string };

/** The part between the first question mark and a second one. */
const queryOf = (address: string): string => address.split("?")[1] ?? "";

/**
 * The parameters of an address or query as a map. "!!" in a value stands for "&". A source of letters and digits only is
 * returned as it is.
 */
export function parameters(address?: string, split = false): Record<string, string> | string {
  const query = address ? (split ? queryOf(address) : address) : pageQuery();
  if (!query) return {};
  if (/^[a-z\d]+$/i.test(query)) return query;
  const pairs = query.split("&").map((piece) => {
    const end = piece.indexOf("=");
    return end < 0 ? [piece, ""] : [piece.slice(0, end), decoded(piece.slice(end + 1).replaceAll("!!", "&"))];
  });
  return Object.fromEntries(pairs);
}

function pageQuery(): string {
  return pageMode._SEO ? queryOf(pageMode._SEOuri ?? "") : location.search.slice(1);
}

function decoded(value: string): string {
  try {
    return decodeURI(value);
  } catch {
    return value;
  }
}
