/** Notifies modules that hold data of the signed-in account when another account, or none, is active. */
type Listener = (address: string | null) => void;

const listeners = new Set<Listener>();

/** The listener is called synchronously when the address changes. Returns a function that removes it. */
export function onAccountChange(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function announceAccountChange(address: string | null): void {
  for (const listener of listeners) listener(address);
}
