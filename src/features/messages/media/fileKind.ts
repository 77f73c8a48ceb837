/** A file's type in a word that people know; empty for the rest. */
const KINDS: [pattern: RegExp, kind: string][] = [
  [/^application\/pdf/, "PDF"],
  [/zip|archive|rar/, "ZIP"],
  [/word|document/, "DOC"],
  [/sheet|excel/, "XLS"],
  [/presentation|powerpoint/, "PPT"],
  [/^text\//, "TXT"],
];

export const fileKind = (type: string): string => KINDS.find(([pattern]) => pattern.test(type))?.[1] ?? "";

const UNITS = ["B", "KB", "MB", "GB"];

export function formatSize(bytes: number): string {
  const unit = bytes > 0 ? Math.min(Math.floor(Math.log2(bytes) / 10), UNITS.length - 1) : 0;
  return `${unit ? (bytes / 1024 ** unit).toFixed(1) : bytes} ${UNITS[unit]}`;
}
