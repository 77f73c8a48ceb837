/** A node's error code, which comes as a number, as a text, or as the `code` or `error` of an object. */
export function extractErrorCode(failure: unknown): number | null {
  if (typeof failure === "object" && failure !== null) {
    const { code, error } = failure as { code?: unknown; error?: unknown };
    return extractErrorCode(code ?? error);
  }
  const code = Number.parseInt(String(failure), 10);
  return Number.isNaN(code) ? null : code;
}
