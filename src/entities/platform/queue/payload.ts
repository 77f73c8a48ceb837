/** The OP_RETURN payload of a transaction, and the call that hands transaction and record to a node. */
import { utf8ToBytes } from "@noble/hashes/utils.js";
import { bitcoin } from "#entities/platform/chain/index";
import type { Action } from "./action";

export interface NodeCall {
  method: "sendrawtransaction" | "sendrawtransactionwithmessage";
  parameters: unknown[];
}

export function payloadOf(action: Action): Uint8Array[] {
  const { account, object: record, options } = action;
  if (!record.serialize) {
    const text = options.opreturn?.(action, account);
    return text ? [utf8ToBytes(text)] : [];
  }
  const pushes = [utf8ToBytes(record.typeop?.() ?? record.type), bitcoin.crypto.hash256(record.serialize())];
  return record.opreturn ? [...pushes, utf8ToBytes(record.opreturn())] : pushes;
}

/** The payload has only the record's hash, so the record itself is sent along. */
export function nodeCall({ object: record, options }: Action, hex: string): NodeCall {
  const exported = options.donotexport ? [] : [record.export()];
  if (!record.serialize) return { method: "sendrawtransaction", parameters: [hex, ...exported] };
  const kind = record.optstype?.() || (record.typeop?.() ?? record.type);
  return { method: "sendrawtransactionwithmessage", parameters: [hex, ...exported, kind] };
}
