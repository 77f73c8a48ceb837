/**
 * How calls fail: with a short text, with the web view's own error, or with a record that has a numeric `code`. Most
 * codes are the node's; the client adds these.
 */
export const TIMED_OUT = 2000;
export const PROXY_REFUSES = 261;
export const PINNED_NODE_FAILED = 700;

/** The text by which callers know a failure of the network. */
export const NETWORK_FAILURE = "TypeError: Failed to fetch";

export const codeOf = (failure: unknown): unknown =>
  typeof failure === "object" && failure !== null ? (failure as { code?: unknown }).code : undefined;

/** The message depends on the web view, but without a network, all of them reject a request with a type error. */
export const isNetworkFailure = (failure: unknown): boolean =>
  failure instanceof TypeError || failure === NETWORK_FAILURE;
