/** A refusal with the node's numeric code. */
export class NodeError extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message);
  }
}

/** A refusal of the proxy itself: a short text. */
export class ProxyError extends Error {}

/** A call in a form that no client should send. */
export class MalformedCall extends NodeError {
  constructor(message: string) {
    super(-32602, message);
  }
}

export const UNKNOWN_METHOD = -32601;
export const INTERNAL_ERROR = -32603;

/** Codes with which a node refuses a transaction. */
export const rejection = {
  tooManyRatings: 4,
  ownPost: 5,
  nameNotAllowed: 18,
  missingInputs: -25,
  invalid: -26,
  alreadyMined: -27,
};

export const UNKNOWN_TRANSACTION = -5;
/** The node cannot be reached or has no time. */
export const NODE_BUSY = 408;
