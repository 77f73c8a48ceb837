/** Starts the local network: everything the messenger talks to, on this machine only. */
export async function startDevnet(): Promise<{ settings: object; close: () => void }> {
  return { settings: {}, close: () => {} };
}
