/**
 * Protected storage for secrets: private keys, access tokens, recovery phrases.
 *
 * Each record is encrypted with one AES-GCM key that scripts can use but not read; both lie in an IndexedDB database of
 * their own. `openVault` decrypts everything once; afterwards reads come from memory. Where the browser offers no such
 * storage, secrets stay in memory only and `vaultIsPersistent` is false: they are never written in clear.
 *
 * A record is written as a whole, and tabs write side by side: so one record for each account's private key, and another
 * for its token.
 */
import { base64 } from "@scure/base";
import { createStore, del, entries, get, set, type UseStore } from "idb-keyval";
import { readonly, ref } from "vue";

/** Who wipes the page's databases must spare this one: the private keys in it exist nowhere else. */
export const VAULT_DATABASE = "kavro-chat-vault";

const KEY = "key";

let database: UseStore;
let key: CryptoKey | undefined;
let channel: BroadcastChannel | undefined;
let opening: Promise<void> | undefined;
/** Changes of all records, this tab's and those of others, take effect one after the other. */
let work: Promise<void> = Promise.resolve();

const persistent = ref(false);
const listeners = new Set<(name: string) => void>();

/** False when secrets are lost as soon as the page closes: tell the user. */
export const vaultIsPersistent = readonly(persistent);

class SecretRecords {
  private readonly records = new Map<string, string>();
  /** How many changes of a record are still to be written: what another tab has stored before them counts no more. */
  private readonly unwritten = new Map<string, number>();

  constructor(
    private readonly prefix: string,
    private readonly write: (id: string, sealed: string | undefined) => unknown,
  ) {}

  get(name: string): string | null {
    return this.records.get(name) ?? null;
  }

  names(prefix = ""): string[] {
    return [...this.records.keys()].filter((name) => name.startsWith(prefix));
  }

  /** Counts at once for this tab; the promise resolves when the record is stored, or cannot be. */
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
    return (work = work.then(openVault).then(async () => {
      this.unwritten.set(name, this.unwritten.get(name)! - 1);
      if (!key) return;
      try {
        const sealed = text === undefined ? undefined : await seal(key, id, text);
        await tryExclusive(async () => this.write(id, sealed));
        persistent.value = true;
      } catch (error) {
        persistent.value = false;
        console.error(`[vault] "${name}" was not stored:`, error);
      }
    }));
  }

  /** Takes over what lies in storage under `id`. Returns the record's name, or nothing when it belongs elsewhere. */
  async load(id: string, sealed: string | undefined): Promise<string | undefined> {
    if (!id.startsWith(this.prefix)) return;
    const name = id.slice(this.prefix.length);
    try {
      const text = sealed ? await unseal(key!, id, sealed) : undefined;
      if (this.unwritten.get(name)) return name;
      if (text === undefined) this.records.delete(name);
      else this.records.set(name, text);
    } catch (error) {
      console.error(`[vault] "${name}" cannot be read:`, error);
    }
    return name;
  }
}

const write = (id: string, sealed: string | undefined) => (sealed ? set(id, sealed, database) : del(id, database));

/** Records that outlive the browser; all tabs share them. */
export const vault = new SecretRecords("record:", async (id, sealed) => {
  await write(id, sealed);
  channel?.postMessage(id);
});

/** Records of this browsing session: they survive a reload and a closed tab, not a restart of the browser. */
export const sessionVault = new SecretRecords("session:", write);

/** Loads all records. Call it before anything else here; later calls wait for the same loading. */
export const openVault = (): Promise<void> => (opening ??= open());

async function open(): Promise<void> {
  try {
    database = createStore(VAULT_DATABASE, "vault");
    key = await tryExclusive(loadKey);
    channel = new BroadcastChannel(VAULT_DATABASE);
    channel.onmessage = ({ data: id }) => {
      work = work.then(openVault).then(() => reload(id));
    };
    const isSameSession = continuesSession();
    for (const [id, sealed] of await entries<string, string>(database)) {
      if (isSameSession) await sessionVault.load(id, sealed);
      else if (id.startsWith("session:")) del(id, database).catch(() => {}); // the next start tries again
      await vault.load(id, sealed);
    }
    persistent.value = true;
  } catch (error) {
    console.warn("[vault] No protected storage; secrets stay in memory only:", error);
  }
}

/** A cookie without a date ends with the browser. This one says nothing else. Web views may have none: they have one tab. */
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

/** Calls the listener with a record's name when another tab has changed or removed it, until the result is called. */
export function onVaultChange(listener: (name: string) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Asks the browser not to clear this site's storage when space is short. For the time after the first sign-in. */
export async function askToKeepStorage(): Promise<void> {
  await navigator.storage?.persist?.().catch(() => false);
}

/** Lets no other tab change the database meanwhile. */
const tryExclusive = <T>(change: () => Promise<T>): Promise<T> =>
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
  additionalData: new TextEncoder().encode(id), // a sealed text opens under its own name only
});

async function seal(cryptoKey: CryptoKey, id: string, text: string): Promise<string> {
  const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES));
  const data = await crypto.subtle.encrypt(cipher(iv, id), cryptoKey, new TextEncoder().encode(text));
  return base64.encode(new Uint8Array([...iv, ...new Uint8Array(data)]));
}

async function unseal(cryptoKey: CryptoKey, id: string, sealed: string): Promise<string> {
  const bytes = new Uint8Array(base64.decode(sealed));
  const data = await crypto.subtle.decrypt(cipher(bytes.slice(0, IV_BYTES), id), cryptoKey, bytes.slice(IV_BYTES));
  return new TextDecoder().decode(data);
}
