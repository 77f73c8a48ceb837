/**
 * Keys, addresses and transactions of the platform's chain. Classic scripts reach all of it as the global `bitcoin`;
 * modules import what they need.
 */
import * as address from "./address.ts";
import * as bip32 from "./bip32.ts";
import * as bip39 from "./bip39.ts";
import { TransactionBuilder } from "./builder/index.ts";
import * as classify from "./classify.ts";
import * as crypto from "./crypto.ts";
import * as ecc from "./ecc.ts";
import * as ECPair from "./keyPair.ts";
import { networks } from "./networks.ts";
import { opcodes } from "./opcodes.ts";
import * as payments from "./payments/index.ts";
import * as script from "./script.ts";
import { Transaction } from "./transaction.ts";

export { address, bip32, bip39, classify, crypto, ecc, ECPair, networks, opcodes, payments, script };
export { Transaction, TransactionBuilder };
export type { BIP32 } from "./bip32.ts";
export type { TxbSignArg } from "./builder/index.ts";
export type { KeyPair } from "./keyPair.ts";
export type { Network } from "./networks.ts";
export type { HtlcRecord, Payment } from "./payments/index.ts";

export const bitcoin = {
  networks,
  opcodes,
  bip32,
  bip39,
  Transaction,
  TransactionBuilder,
  payments,
  address,
  crypto,
  ECPair,
  ecc,
  script,
};
