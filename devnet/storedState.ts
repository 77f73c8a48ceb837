/** Stores the state of the local network between runs, in one file of a folder that git ignores. */
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export function loadState<T>(folder: string): T | undefined {
  mkdirSync(folder, { recursive: true });
  const file = join(folder, "state.json");
  return existsSync(file) ? (JSON.parse(readFileSync(file, "utf8")) as T) : undefined;
}

/** Replaces the file only after the new one is written, so that a crash never leaves a broken one. */
export function saveState(folder: string, state: object): void {
  if (!existsSync(folder)) return; // deleted by `npm run reset` while the network runs
  const file = join(folder, "state.json");
  writeFileSync(`${file}.new`, JSON.stringify(state));
  renameSync(`${file}.new`, file);
}
