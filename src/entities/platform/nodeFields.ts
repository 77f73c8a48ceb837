/** Reads the fields of a node's record, which come in several forms and under long or short names. */
export type NodeRecord = Record<string, unknown>;

export const asRecord = (value: unknown): NodeRecord =>
  typeof value === "object" && value !== null && !Array.isArray(value) ? (value as NodeRecord) : {};

export const asRecords = (value: unknown): NodeRecord[] => (Array.isArray(value) ? value.map(asRecord) : []);

/** The first record of an answer that is one record or a list of them. */
export const firstRecord = (answer: unknown): NodeRecord => asRecord([answer].flat()[0]);

/** The address in the first record, or an empty text. */
export function readAddress(answer: unknown): string {
  const { address } = firstRecord(answer);
  return typeof address === "string" ? address : "";
}

/** Decodes a text, which nodes return percent-encoded. An invalid one is returned as it is. */
export function readText(value: unknown, decode = decodeURIComponent): string {
  if (typeof value !== "string") return "";
  try {
    return decode(value);
  } catch {
    return value;
  }
}

export const readNumber = (value: unknown): number => Number(value) || 0;

export const readTexts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];
