import type { Page } from "playwright";

/** Everything that the site has stored in the browser, as one string. */
export const readStorage = (page: Page) =>
  page.evaluate(async () => {
    const result = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });
    /** Read first, since `JSON.stringify` can't wait for them. */
    const texts = new Map<Blob, string>();
    const read = async (value: unknown): Promise<unknown> => {
      if (value instanceof Blob) texts.set(value, await value.text());
      else if (typeof value === "object") for (const part of Object.values(value ?? {})) await read(part);
      return value;
    };
    const plain = (_key: string, value: unknown) => {
      if (value instanceof Blob) return texts.get(value);
      if (value instanceof ArrayBuffer) return new TextDecoder().decode(value);
      if (ArrayBuffer.isView(value)) return new TextDecoder().decode(value);
      return value instanceof Map ? [...value] : value;
    };
    const found: unknown[] = [{ ...localStorage }, { ...sessionStorage }, document.cookie, await caches.keys()];
    for (const { name } of await indexedDB.databases()) {
      const database = await result(indexedDB.open(name!));
      for (const store of database.objectStoreNames) {
        const records = database.transaction(store).objectStore(store);
        found.push([name, store, await result(records.getAllKeys()), await read(await result(records.getAll()))]);
      }
      database.close();
    }
    return JSON.stringify(found, plain);
  });
