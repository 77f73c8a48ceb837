/**
 * Replaces the browser's storage with memory where the site may store nothing: in private windows, with blocked site data, on
 * a full disk. The data is lost when the page closes, and tabs don't share it.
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

/** Stands for a `BroadcastChannel`, without any other tab. */
class SilentChannel extends EventTarget {
  postMessage(): void {}
  close(): void {}
}

/** Some browsers throw as soon as a script reads `localStorage` or opens a `BroadcastChannel`. Must run before any other code. */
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
  // tabs don't share these databases, so none may wait for another; and such browsers refuse locks, too
  Object.defineProperty(navigator, "locks", { value: undefined });
}
