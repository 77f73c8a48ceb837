/** Common to all payment types: fields are either given, or computed from the others when first read. */
import { expectBytes, sameBytes } from "../checks";
import { networks, type Network } from "../networks";
import type { HtlcRecord } from "./htlc";

export interface PaymentFields {
  address?: string;
  /** The hash that the output script holds: of a key or of a script. */
  hash?: Uint8Array;
  output?: Uint8Array;
  /** The spending script. */
  input?: Uint8Array;
  witness?: Uint8Array[];
  pubkey?: Uint8Array;
  signature?: Uint8Array;
  pubkeys?: Uint8Array[];
  signatures?: (Uint8Array | number)[];
  /** How many signatures a multisig output asks for. */
  m?: number;
  n?: number;
  /** The pushes of a data output. */
  data?: Uint8Array[];
  /** The payment behind a script hash. */
  redeem?: PaymentFields;
  htlc?: HtlcRecord;
  network?: Network;
}

export interface Payment extends PaymentFields {
  name: string;
  network: Network;
}

export interface PaymentOptions {
  /** Whether contradicting fields are refused; true by default. */
  validate?: boolean;
  /** Whether signatures may be missing. */
  allowIncomplete?: boolean;
}

type Rules = { [F in keyof PaymentFields]?: (payment: Payment) => PaymentFields[F] };

const BYTE_FIELDS = ["hash", "output", "input", "pubkey", "signature"] as const;

/** Throws unless one of `sources` is given. */
export function checkFields(given: PaymentFields, sources: readonly (keyof PaymentFields)[]): void {
  if (!sources.some((field) => given[field] !== undefined)) throw new TypeError("Not enough data");
  for (const field of BYTE_FIELDS) if (given[field] !== undefined) expectBytes(given[field], field);
  if (given.network !== undefined && (typeof given.network !== "object" || given.network === null))
    throw new TypeError("Expected an object for network");
}

export function createPayment(name: string, given: PaymentFields, rules: Rules): Payment {
  const payment = { name, network: networks.bitcoin } as Payment;
  for (const [field, compute] of Object.entries(rules)) {
    const get = () => {
      const value = (compute as (payment: Payment) => unknown)(payment);
      Object.defineProperty(payment, field, { value, enumerable: true });
      return value;
    };
    Object.defineProperty(payment, field, { get, enumerable: true, configurable: true });
  }
  for (const [field, value] of Object.entries(given))
    if (value !== undefined) Object.defineProperty(payment, field, { value, enumerable: true, configurable: true });
  return payment;
}

/** Throws unless all defined values are equal. */
export function expectEqual(what: string, ...values: (Uint8Array | undefined)[]): void {
  const [first, ...others] = values.filter((value) => value !== undefined);
  if (others.some((other) => !sameBytes(first, other))) throw new TypeError(`${what} mismatch`);
}
