const MAX_LENGTH = 200;
const MAX_EXTENSION = 16;
/** The expressions below would take seconds for a longer name. */
const MAX_READ = 2000;

/** Visible and invisible blanks: many in a row can move the end of a name out of view. */
const BLANKS = /[\s\u115f\u1160\u2800\u3164\uffa0][\s\u2800\p{Control}\p{Default_Ignorable_Code_Point}]*/gu;
const CONTROLS = /[\u0000-\u001f\u007f]/g; // oxlint-disable-line no-control-regex -- they are what it takes out
/** Marks that reverse a text: they can make the extension "exe" appear in the middle of a name. */
const DIRECTION_MARKS = /[\u202a-\u202e\u2066-\u2069]/g;

/** A received file's name without characters that could hide its extension or lead out of a folder. */
export const plainFileName = (name: string): string =>
  name.replace(BLANKS, " ").replace(CONTROLS, "").replace(DIRECTION_MARKS, "").replace(/[/\\]/g, "_") || "file";

/** Shown beside a name that may be cut off. The MIME type that the sender has set can be wrong. */
export const extensionOf = (name: string): string => /\.(\w{1,16})$/.exec(name)?.[1].toUpperCase() ?? "";

/** A name that is safe to use in the file system of a phone. */
export function sanitizeFileName(name: unknown): string {
  if (typeof name !== "string") return "file";
  const read = name.length > MAX_READ ? name.slice(0, MAX_READ / 2) + name.slice(-MAX_READ / 2) : name;
  let clean = plainFileName(read).replace(/[<>:"|?*]/g, "_");
  while (clean.includes("..")) clean = clean.replaceAll("..", "");
  clean = clean.replace(/_+/g, "_").replace(/^[\s._]+|[\s._]+$/g, "") || "file";
  if (clean.length <= MAX_LENGTH) return clean;
  const dot = clean.lastIndexOf(".");
  const extension = dot > 0 && clean.length - dot <= MAX_EXTENSION ? clean.slice(dot) : "";
  return clean.slice(0, MAX_LENGTH - extension.length) + extension;
}
