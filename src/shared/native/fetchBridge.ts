/** The desktop shell's channel for network requests. */
export interface FetchBridge {
  send(channel: string, ...data: unknown[]): void;
  /** May return a function that ends the subscription. */
  on(channel: string, listener: (...data: unknown[]) => void): (() => void) | void;
  invoke(channel: string, ...data: unknown[]): Promise<unknown>;
}

export function getFetchBridge(): FetchBridge {
  const { fetchBridge } = globalThis as { fetchBridge?: FetchBridge };
  if (!fetchBridge) throw new Error("[Transport] fetchBridge is not available");
  return fetchBridge;
}
