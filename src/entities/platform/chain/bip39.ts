/** Recovery phrases by BIP39, with its English word list and a Russian one. */
import { pbkdf2, pbkdf2Async } from "@noble/hashes/pbkdf2.js";
import { sha256, sha512 } from "@noble/hashes/sha2.js";
import { bytesToHex, hexToBytes, isBytes, randomBytes } from "@noble/hashes/utils.js";
import { english } from "./words/english";
import { russian } from "./words/russian";

type Wordlist = readonly string[];

const INVALID_MNEMONIC = "Invalid mnemonic";
const INVALID_ENTROPY = "Invalid entropy";
const INVALID_CHECKSUM = "Invalid mnemonic checksum";
const WORDLIST_REQUIRED =
  "A wordlist is required but a default could not be found.\nPlease pass a 2048 word array explicitly.";
const SEED = { c: 2048, dkLen: 64 };

export const wordlists: Record<string, Wordlist> = { russian, english, EN: english };
let defaultWordlist: Wordlist | undefined = english;

const normalize = (text?: string): string => (text ?? "").normalize("NFKD");
const salt = (password?: string): string => `mnemonic${normalize(password)}`;

export const mnemonicToSeedSync = (mnemonic: string, password?: string) =>
  pbkdf2(sha512, normalize(mnemonic), salt(password), SEED);

export const mnemonicToSeed = (mnemonic: string, password?: string) =>
  pbkdf2Async(sha512, normalize(mnemonic), salt(password), SEED);

const toBits = (bytes: Uint8Array): string => [...bytes].map((byte) => byte.toString(2).padStart(8, "0")).join("");

/** The first bits of the hash: one for each 32 bits of entropy. */
const checksumBits = (entropy: Uint8Array): string => toBits(sha256(entropy)).slice(0, entropy.length / 4);

const isEntropy = ({ length }: Uint8Array): boolean => length >= 16 && length <= 32 && length % 4 === 0;

function expectWordlist(wordlist: Wordlist | undefined): asserts wordlist is Wordlist {
  if (!wordlist) throw new Error(WORDLIST_REQUIRED);
}

/** The entropy in hex. */
export function mnemonicToEntropy(mnemonic: string, wordlist = defaultWordlist): string {
  expectWordlist(wordlist);
  const words = normalize(mnemonic).split(" ");
  if (words.length % 3 !== 0) throw new Error(INVALID_MNEMONIC);
  const bits = words
    .map((word) => {
      const position = wordlist.indexOf(word);
      if (position === -1) throw new Error(INVALID_MNEMONIC);
      return position.toString(2).padStart(11, "0");
    })
    .join("");

  const entropyLength = Math.floor(bits.length / 33) * 32;
  const entropy = Uint8Array.from(bits.slice(0, entropyLength).match(/.{8}/g) ?? [], (byte) => parseInt(byte, 2));
  if (!isEntropy(entropy)) throw new Error(INVALID_ENTROPY);
  if (checksumBits(entropy) !== bits.slice(entropyLength)) throw new Error(INVALID_CHECKSUM);
  return bytesToHex(entropy);
}

export function entropyToMnemonic(entropy: Uint8Array | string, wordlist = defaultWordlist): string {
  expectWordlist(wordlist);
  const bytes = isBytes(entropy) ? entropy : hexToBytes(entropy);
  if (!isEntropy(bytes)) throw new TypeError(INVALID_ENTROPY);
  const groups = (toBits(bytes) + checksumBits(bytes)).match(/.{11}/g)!;
  const words = groups.map((group) => wordlist[parseInt(group, 2)]);
  const isJapanese = wordlist[0] === "あいこくしん";
  return words.join(isJapanese ? "\u3000" : " ");
}

/** A new phrase: 12 words for 128 bits, 24 for 256. */
export function generateMnemonic(
  strength = 128,
  random: (size: number) => Uint8Array = randomBytes,
  wordlist?: Wordlist,
): string {
  if (strength % 32 !== 0) throw new TypeError(INVALID_ENTROPY);
  return entropyToMnemonic(random(strength / 8), wordlist);
}

export function validateMnemonic(mnemonic: string, wordlist?: Wordlist): boolean {
  try {
    mnemonicToEntropy(mnemonic, wordlist);
    return true;
  } catch {
    return false;
  }
}

/** Validates a phrase with the word list that contains its first five words, or else with the default one. */
export function validateMnemonickWithLangDetection(mnemonic: string): boolean {
  const words = mnemonic.split(" ").slice(0, 5);
  const wordlist = Object.values(wordlists).findLast((list) => words.every((word) => list.includes(word)));
  return validateMnemonic(mnemonic, wordlist);
}

export function setDefaultWordlist(language: string): void {
  if (!Object.hasOwn(wordlists, language)) throw new Error(`Could not find wordlist for language "${language}"`);
  defaultWordlist = wordlists[language];
}

export function getDefaultWordlist(): string {
  if (!defaultWordlist) throw new Error("No Default Wordlist set");
  const isDefault = (name: string) => wordlists[name].every((word, i) => word === defaultWordlist![i]);
  return Object.keys(wordlists).find((name) => name !== "JA" && name !== "EN" && isDefault(name))!;
}
