/**
 * Protected storage for secrets: private keys, access tokens, recovery phrases.
 *
 * The records are encrypted with one AES-GCM key that scripts can use but not read. The key and the records are in an
 * IndexedDB database of their own. `openVault` decrypts everything once; afterwards reads come from memory. Where the browser
 * offers no such storage, secrets stay in memory only and `vaultIsPersistent` is false: they are never stored unencrypted.
 *
 * A record is written as a whole, and several tabs may write at once. So an account has one record for its private key and
 * another for its token.
 */
import { base64 } from "@scure/base";
import { createStore, del, entries, get, set, type UseStore } from "idb-keyval";
import { readonly, ref } from "vue";

/** Code that deletes the page's databases must spare this one: the private keys in it exist nowhere else. */
export const VAULT_DATABASE = "kavro-chat-vault";

const KEY = "key";

let database: UseStore;
let key: CryptoKey | undefined;
let channel: BroadcastChannel | undefined;
let opening: Promise<void> | undefined;
/** The last change of any record, of this tab or another one. The next change waits for it. */
let lastChange: Promise<void> = Promise.resolve();

const persistent = ref(false);
const listeners = new Set<(name: string) => void>();

/** False when secrets are lost as soon as the page closes: the user must know. */
export const vaultIsPersistent = readonly(persistent);

class SecretRecords {
  private readonly records = new Map<string, string>();
  /** How many changes of a record are still to be written. They replace the value that another tab has stored meanwhile. */
  private readonly unwritten = new Map<string, number>();

  constructor(
    private readonly prefix: string,
    private readonly write: (id: string, encrypted: string | undefined) => unknown,
  ) {}

  get(name: string): string | null {
    return this.records.get(name) ?? null;
  }

  names(prefix = ""): string[] {
    return [...this.records.keys()].filter((name) => name.startsWith(prefix));
  }

  /** `get` returns the new text at once. The promise resolves when the record is stored, or could not be. */
  set(name: string, text: string): Promise<void> {
    this.records.set(name, text);
    return this.store(name, text);
  }

  remove(name: string): Promise<void> {
    this.records.delete(name);
    return this.store(name, undefined);
  }

  private store(name: string, text: string | undefined): Promise<void> {
    const id = this.prefix + name;
    this.unwritten.set(name, (this.unwritten.get(name) ?? 0) + 1);
    return (lastChange = lastChange.then(openVault).then(async () => {
      this.unwritten.set(name, this.unwritten.get(name)! - 1);
      if (!key) return;
      try {
        const encrypted = text === undefined ? undefined : await encrypt(key, id, text);
        await runExclusive(async () => this.write(id, encrypted));
        persistent.value = true;
      } catch (error) {
        persistent.value = false;
        console.error(`[vault] "${name}" was not stored:`, error);
      }
    }));
  }

  /** Reads a stored record. Returns its name, or nothing when the id has another prefix. */
  async load(id: string, encrypted: string | undefined): Promise<string | undefined> {
    if (!id.startsWith(this.prefix)) return;
    const name = id.slice(this.prefix.length);
    try {
      const text = encrypted ? await decrypt(key!, id, encrypted) : undefined;
      if (this.unwritten.get(name)) return name;
      if (text === undefined) this.records.delete(name);
      else this.records.set(name, text);
    } catch (error) {
      console.error(`[vault] "${name}" cannot be read:`, error);
    }
    return name;
  }
}

const write = (id: string, encrypted: string | undefined) =>
  encrypted ? set(id, encrypted, database) : del(id, database);

/** Records that outlive the browser; all tabs share them. */
export const vault = new SecretRecords("record:", async (id, encrypted) => {
  await write(id, encrypted);
  channel?.postMessage(id);
});

/** Records of this browsing session: they survive a reload and a closed tab, not a restart of the browser. */
export const sessionVault = new SecretRecords("session:", write);

/** Loads all records. Call it before anything else here; later calls wait for the same loading. */
export const openVault = (): Promise<void> => (opening ??= open());

async function open(): Promise<void> {
  try {
    database = createStore(VAULT_DATABASE, "vault");
    key = await runExclusive(loadKey);
    channel = new BroadcastChannel(VAULT_DATABASE);
    channel.onmessage = ({ data: id }) => {
      lastChange = lastChange.then(openVault).then(() => reload(id));
    };
    const isSameSession = continuesSession();
    for (const [id, encrypted] of await entries<string, string>(database)) {
      if (isSameSession) await sessionVault.load(id, encrypted);
      else if (id.startsWith("session:")) del(id, database).catch(() => {}); // the next start tries again
      await vault.load(id, encrypted);
    }
    persistent.value = true;
  } catch (error) {
    console.warn("[vault] No protected storage; secrets stay in memory only:", error);
  }
}

/**
 * Whether the browser was not restarted since the last start of the page: a cookie without a date lasts until then. Web views
 * may refuse cookies. They have a single tab, so its session storage is enough.
 */
function continuesSession(): boolean {
  const mark = "kavro-chat-session";
  const isMarked = sessionStorage.getItem(mark) !== null || document.cookie.includes(`${mark}=`);
  sessionStorage.setItem(mark, "1");
  document.cookie = `${mark}=1; SameSite=Strict`;
  return isMarked;
}

async function reload(id: string): Promise<void> {
  const name = await vault.load(id, await get<string>(id, database));
  if (name) for (const listener of listeners) listener(name);
}

/** Calls the listener with a record's name when another tab has changed or removed it. Returns a function that unsubscribes. */
export function onVaultChange(listener: (name: string) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Asks the browser not to clear this site's storage when space is short. Called once an account has signed in. */
export async function askToKeepStorage(): Promise<void> {
  await navigator.storage?.persist?.().catch(() => false);
}

/** No other tab changes the database during `change`. */
const runExclusive = <T>(change: () => Promise<T>): Promise<T> =>
  globalThis.navigator?.locks ? (navigator.locks.request(VAULT_DATABASE, change) as Promise<T>) : change();

async function loadKey(): Promise<CryptoKey> {
  const stored = await get<CryptoKey>(KEY, database);
  if (stored) return stored;
  const fresh = await crypto.subtle.generateKey({ name: "AES-GCM", length: 256 }, false, ["encrypt", "decrypt"]);
  await set(KEY, fresh, database);
  return fresh;
}

const IV_BYTES = 12;

const cipher = (iv: Uint8Array<ArrayBuffer>, id: string) => ({
  name: "AES-GCM",
  iv,
  additionalData: new TextEncoder().encode(id), // a text can be decrypted under its own name only
});

async function encrypt(cryptoKey: CryptoKey, id: string, text: string): Promise<string> {
  const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES));
  const data = await crypto.subtle.encrypt(cipher(iv, id), cryptoKey, new TextEncoder().encode(text));
  return base64.encode(new Uint8Array([...iv, ...new Uint8Array(data)]));
}

async function decrypt(cryptoKey: CryptoKey, id: string, encrypted: string): Promise<string> {
  const bytes = new Uint8Array(base64.decode(encrypted));
  const data = await crypto.subtle.decrypt(cipher(bytes.slice(0, IV_BYTES), id), cryptoKey, bytes.slice(IV_BYTES));
  return new TextDecoder().decode(data);
}
