import { hexToBytes } from "@noble/hashes/utils.js";
import { bitcoin, type KeyPair } from "#entities/platform/chain/index";
import type { Platform } from "../platform";

const HEX_KEY = /^[\da-f]{64}$/i;

/** Accepts a recovery phrase, or a private key in hex or WIF. Undefined for any other text. */
export function readKeyPair({ sdk }: Platform, text: string): KeyPair | undefined {
  const { bip39, ECPair } = bitcoin;
  try {
    if (bip39.validateMnemonickWithLangDetection(text)) return sdk.address.dumpKeys(0, bip39.mnemonicToSeedSync(text));
    return HEX_KEY.test(text) ? ECPair.fromPrivateKey(hexToBytes(text)) : ECPair.fromWIF(text);
  } catch {
    return undefined;
  }
}
