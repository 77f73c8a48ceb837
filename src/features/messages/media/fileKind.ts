/** A file's type in a word that people know; empty for the rest. */
const KINDS: [pattern: RegExp, kind: string][] = [
  [/^application\/pdf/, "PDF"],
  [/zip|archive|rar/, "ZIP"],
  [/sheet|excel/, "XLS"],
  [/presentation|powerpoint/, "PPT"],
  [/word|document/, "DOC"], // all of an office suite call themselves documents
  [/^text\//, "TXT"],
];

export const fileKind = (type: string): string => KINDS.find(([pattern]) => pattern.test(type))?.[1] ?? "";
