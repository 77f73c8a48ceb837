/**
 * A home server of its own and a browser's storage, for tests in Node. Import it before anything that reads settings.
 */
import "fake-indexeddb/auto";
import "#shared/lib/loading/polyfills";
import { type HomeserverHandle, startHomeserver } from "../../../../devnet/homeserver/index";
import { Dexie } from "dexie";
import type { MatrixCredentials } from "#entities/chat/types";

const records = new Map<string, string>();
const storage = {
  getItem: (key: string) => records.get(key) ?? null,
  setItem: (key: string, value: string) => void records.set(key, String(value)),
  removeItem: (key: string) => void records.delete(key),
  clear: () => records.clear(),
  key: (index: number) => [...records.keys()][index] ?? null,
  get length() {
    return records.size;
  },
};
globalThis.localStorage ??= storage;
globalThis.sessionStorage ??= storage;

export const server: HomeserverHandle = await startHomeserver();

globalThis.settings = {
  matrixHost: server.urls.main,
  matrixMirrors: [server.urls.mirror],
  matrixServerName: server.name,
};

let accounts = 0;

/** Of a new account. */
export function newCredentials(): MatrixCredentials {
  const username = `5${(++accounts).toString(16).padStart(7, "0")}a`;
  return { username, password: `secret of ${username}`, address: `address-${username}` };
}

/** The rooms that the account's next client will load, in JSON. */
export async function storedRooms(username: string): Promise<string> {
  const database = await new Dexie(`matrix-js-sdk:v7:${username}`).open();
  const text = JSON.stringify(await database.table("sync").toArray());
  database.close();
  return text;
}

export async function until(condition: () => unknown, ms = 60_000): Promise<void> {
  const end = Date.now() + ms;
  while (!(await condition())) {
    if (Date.now() > end) throw new Error(`Not in time: ${condition}`);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}
