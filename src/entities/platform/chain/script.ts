/** Scripts as bytes, as lists of opcodes and pushes ("chunks"), and as assembly text. */
import { bytesToHex, concatBytes, hexToBytes, isBytes } from "@noble/hashes/utils.js";
import { isPoint } from "./ecc";
import { opcodeNames, opcodes as OPS } from "./opcodes";
import * as number from "./scriptNumber";
import * as signature from "./scriptSignature";

export { OPS, number, signature };
export { isCanonicalScriptSignature, isDefinedHashType } from "./scriptSignature";
export const isCanonicalPubKey = isPoint;

/** An opcode, or the bytes of a push. */
export type Chunk = number | Uint8Array;

/** The opcode that stands for a push of these bytes, if there is one. */
function shortOpcode(data: Uint8Array): number | undefined {
  if (data.length === 0) return OPS.OP_0;
  if (data.length > 1) return undefined;
  if (data[0] >= 1 && data[0] <= 16) return OPS.OP_RESERVED + data[0];
  return data[0] === 0x81 ? OPS.OP_1NEGATE : undefined;
}

function pushPrefix(length: number): Uint8Array {
  if (length < OPS.OP_PUSHDATA1) return Uint8Array.of(length);
  if (length <= 0xff) return Uint8Array.of(OPS.OP_PUSHDATA1, length);
  if (length <= 0xffff) return Uint8Array.of(OPS.OP_PUSHDATA2, length & 0xff, length >> 8);
  const prefix = new Uint8Array(5);
  prefix[0] = OPS.OP_PUSHDATA4;
  new DataView(prefix.buffer).setUint32(1, length, true);
  return prefix;
}

/**
 * Assembles a script with the shortest form of every push. Bytes are returned as they are, since they are a finished
 * script.
 */
export function compile(chunks: Uint8Array | readonly Chunk[]): Uint8Array {
  if (isBytes(chunks)) return chunks;
  const parts = (chunks as readonly Chunk[]).map((chunk) => {
    const opcode = typeof chunk === "number" ? chunk : shortOpcode(chunk);
    if (opcode !== undefined) return Uint8Array.of(opcode);
    const data = chunk as Uint8Array;
    return concatBytes(pushPrefix(data.length), data);
  });
  return concatBytes(...parts);
}

/** Splits a script, or returns null when a push reaches beyond its end. */
export function decompile(script: Uint8Array | readonly Chunk[]): Chunk[] | null {
  if (!isBytes(script)) return [...(script as readonly Chunk[])];
  const view = new DataView(script.buffer, script.byteOffset, script.length);
  const chunks: Chunk[] = [];
  let at = 0;
  while (at < script.length) {
    const opcode = script[at++];
    if (opcode === OPS.OP_0 || opcode > OPS.OP_PUSHDATA4) {
      chunks.push(opcode);
      continue;
    }
    let length = opcode;
    if (opcode >= OPS.OP_PUSHDATA1) {
      const size = 2 ** (opcode - OPS.OP_PUSHDATA1);
      if (at + size > script.length) return null;
      length = size === 1 ? view.getUint8(at) : size === 2 ? view.getUint16(at, true) : view.getUint32(at, true);
      at += size;
    }
    if (at + length > script.length) return null;
    const data = script.slice(at, at + length);
    at += length;
    chunks.push(shortOpcode(data) ?? data);
  }
  return chunks;
}

export function toASM(script: Uint8Array | readonly Chunk[]): string {
  const chunks = decompile(script);
  if (!chunks) throw new TypeError("Invalid script");
  return chunks
    .map((chunk) => (typeof chunk === "number" ? (opcodeNames[chunk] ?? `OP_UNKNOWN${chunk}`) : bytesToHex(chunk)))
    .join(" ");
}

/** An empty word, between two blanks in a row, is an empty push. */
export function fromASM(text: string): Uint8Array {
  const words = text === "" ? [] : text.split(" ");
  const chunks = words.map((word) => {
    if (Object.hasOwn(OPS, word)) return OPS[word as keyof typeof OPS];
    if (!/^([\da-f]{2})*$/i.test(word)) throw new TypeError("Expected an opcode or hexadecimal text");
    return hexToBytes(word);
  });
  return compile(chunks);
}

export const isPushOnly = (chunks: readonly Chunk[]): boolean =>
  chunks.every((chunk) => typeof chunk !== "number" || chunk === OPS.OP_0 || isNumberOpcode(chunk));

const isNumberOpcode = (code: number) => code === OPS.OP_1NEGATE || (code >= OPS.OP_1 && code <= OPS.OP_16);

/** The stack after running a script that has only pushes. */
export function toStack(script: Uint8Array | readonly Chunk[]): Uint8Array[] {
  const chunks = decompile(script);
  if (!chunks || !isPushOnly(chunks)) throw new TypeError("Expected a script of pushes only");
  return chunks.map((chunk) => {
    if (typeof chunk !== "number") return chunk;
    return chunk === OPS.OP_0 ? new Uint8Array() : number.encode(chunk - OPS.OP_RESERVED);
  });
}
