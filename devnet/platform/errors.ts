/** An error of a node, with its numeric code. */
export class NodeError extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message);
  }
}

/** An error of the proxy itself, with a short text instead of a code. */
export class ProxyError extends Error {}

/** A call with invalid parameters: a fault of the client. */
export class MalformedCall extends NodeError {
  constructor(message: string) {
    super(-32602, message);
  }
}

export const UNKNOWN_METHOD = -32601;
export const INTERNAL_ERROR = -32603;

/** Codes with which a node rejects a transaction. */
export const rejection = {
  tooManyRatings: 4,
  ownPost: 5,
  nameNotAllowed: 18,
  missingInputs: -25,
  invalid: -26,
  alreadyMined: -27,
};

export const UNKNOWN_TRANSACTION = -5;
/** The node can't be reached or is overloaded. */
export const NODE_BUSY = 408;
