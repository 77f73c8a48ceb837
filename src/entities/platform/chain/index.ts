/**
 * Keys, addresses and transactions of the platform's chain. Classic scripts reach all of it as the global `bitcoin`;
 * modules import what they need.
 */
import * as address from "./address";
import * as bip32 from "./bip32";
import * as bip39 from "./bip39";
import { TransactionBuilder } from "./builder/index";
import * as classify from "./classify";
import * as crypto from "./crypto";
import * as ecc from "./ecc";
import * as ECPair from "./keyPair";
import { networks } from "./networks";
import { opcodes } from "./opcodes";
import * as payments from "./payments/index";
import * as script from "./script";
import { Transaction } from "./transaction";

export { address, bip32, bip39, classify, crypto, ecc, ECPair, networks, opcodes, payments, script };
export { Transaction, TransactionBuilder };
export type { BIP32 } from "./bip32";
export type { TxbSignArg } from "./builder/index";
export type { KeyPair } from "./keyPair";
export type { Network } from "./networks";
export type { HtlcRecord, Payment } from "./payments/index";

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
