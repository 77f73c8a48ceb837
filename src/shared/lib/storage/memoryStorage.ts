/**
 * For browsers that let the site keep nothing: private windows, blocked site data, a full disk. What the page needs of their
 * storage then lives as long as the page does, and each tab is on its own.
 */
const storageMethods: ThisType<Record<string, string>> = {
  getItem(name: string) {
    return Object.hasOwn(this, name) ? this[name] : null;
  },
  setItem(name: string, text: string) {
    this[name] = String(text);
  },
  removeItem(name: string) {
    delete this[name];
  },
  clear() {
    for (const name of Object.keys(this)) delete this[name];
  },
  key(index: number) {
    return Object.keys(this)[index] ?? null;
  },
  get length() {
    return Object.keys(this).length;
  },
};

/** Reaches nobody. */
class SilentChannel extends EventTarget {
  postMessage(): void {}
  close(): void {}
}

/** Some browsers refuse even to name their storage, or to let tabs speak to each other. To be called before all else. */
export function replaceRefusedStorage(): void {
  for (const name of ["localStorage", "sessionStorage"] as const)
    try {
      void window[name].length;
    } catch {
      Object.defineProperty(window, name, { value: Object.create(storageMethods) });
    }
  try {
    new BroadcastChannel("").close();
  } catch {
    Object.defineProperty(window, "BroadcastChannel", { value: SilentChannel });
  }
}

export async function keepDatabasesInMemory(): Promise<void> {
  const { indexedDB, IDBKeyRange } = await import("fake-indexeddb");
  for (const [name, value] of Object.entries({ indexedDB, IDBKeyRange }))
    Object.defineProperty(globalThis, name, { value });
  // no tab may wait for another that has databases of its own; and such browsers refuse locks, too
  Object.defineProperty(navigator, "locks", { value: undefined });
}
