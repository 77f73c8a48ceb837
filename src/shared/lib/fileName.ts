const MAX_LENGTH = 200;
const MAX_EXTENSION = 16;
/** What cleans names takes seconds over more. */
const MAX_READ = 2000;

const CONTROLS = /[\u0000-\u001f\u007f]/g; // oxlint-disable-line no-control-regex -- they are what it takes out
/** They can turn "exe" at the end of a name into the middle of it. */
const DIRECTION_MARKS = /[\u202a-\u202e\u2066-\u2069]/g;

/** A file's name as others chose it, without what could deceive its reader or lead out of a folder. */
export const plainFileName = (name: string): string =>
  name.replace(CONTROLS, "").replace(DIRECTION_MARKS, "").replace(/[/\\]/g, "_") || "file";

/** As phones take it, which write into folders without asking. */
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
