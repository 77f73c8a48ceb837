/** Tells who keeps something of the signed-in account that another one is active now, or none. */
type Listener = (address: string | null) => void;

const listeners = new Set<Listener>();

/** The listener is called at once when the address changes. Returns how to remove it. */
export function onAccountChange(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function announceAccountChange(address: string | null): void {
  for (const listener of listeners) listener(address);
}
