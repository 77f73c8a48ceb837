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
