/** Notifies the older client's scripts when another tab changes local storage. Inactive until `init` is called. */
import { makeid } from "#entities/platform/lib/random";

type Kind = "create" | "change" | "delete";
type Handler = (event: StorageEvent) => void;

const eventListeners: Record<string, Partial<Record<Kind, Handler>>> = Object.create(null);

function onStorage(event: StorageEvent): void {
  const handlers = event.key && eventListeners[event.key];
  if (!handlers) return;
  const kind = !event.oldValue ? "create" : !event.newValue ? "delete" : "change";
  handlers[kind]?.(event);
}

export const syncStorage = {
  eventListeners,

  init(): void {
    (globalThis as { storage_tab?: string }).storage_tab = makeid();
    addEventListener("storage", onStorage); // adding it again changes nothing
  },

  /** One handler for each kind and key; a new one replaces the old. */
  on(kind: Kind, key: string, handler: Handler): void {
    (eventListeners[key] ??= {})[kind] = handler;
  },

  off(kind: Kind, key: string): void {
    delete eventListeners[key]?.[kind];
    if (!Object.keys(eventListeners[key] ?? {}).length) delete eventListeners[key];
  },
};
