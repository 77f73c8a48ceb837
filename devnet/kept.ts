/** What the local network remembers between runs: one file in a folder that git ignores. */
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export function readKept<T>(folder: string): T | undefined {
  mkdirSync(folder, { recursive: true });
  const file = join(folder, "state.json");
  return existsSync(file) ? (JSON.parse(readFileSync(file, "utf8")) as T) : undefined;
}

/** Writes beside the old file first, so that a crash leaves one of the two whole. */
export function writeKept(folder: string, state: object): void {
  if (!existsSync(folder)) return; // deleted while the network ran: it shall be forgotten
  const file = join(folder, "state.json");
  writeFileSync(`${file}.new`, JSON.stringify(state));
  renameSync(`${file}.new`, file);
}
