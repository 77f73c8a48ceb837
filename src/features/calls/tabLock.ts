/** Lets only one tab of the browser be in a call, though all of them ring. */
const LOCK = "kavro-chat:call";
const lockOf = (address: string) => `${LOCK} of ${address}`;

/** Makes the party id in a call unique to this tab, since all tabs share one device id. */
export const callTabId: string = crypto.randomUUID();

let release: (() => void) | undefined;

/** False when another tab is in a call. */
export async function claimCall(address: string): Promise<boolean> {
  if (release || !navigator.locks) return true;
  return await new Promise((resolveClaim) => {
    void navigator.locks.request(LOCK, { ifAvailable: true }, (lock) => {
      resolveClaim(!!lock);
      if (!lock) return undefined;
      const released = new Promise<void>((resolve) => (release = resolve));
      void navigator.locks.request(lockOf(address), { mode: "shared" }, () => released);
      return released;
    });
  });
}

export function releaseCall(): void {
  release?.();
  release = undefined;
}

/** Counts only calls of this account, if it is given. */
export async function isCallInOtherTab(address?: string): Promise<boolean> {
  if (release) return false;
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  return held.some(({ name }) => name === (address ? lockOf(address) : LOCK));
}
