/** All tabs of a browser ring, and one of them can be in a call. */
const LOCK = "kavro-chat:call";
const lockOf = (address: string) => `${LOCK} of ${address}`;

/** Tells this tab's part in a call from that of others: they all share one device id. */
export const callTabId: string = crypto.randomUUID();

let release: (() => void) | undefined;

/** False when another tab is in a call. */
export async function claimCall(address: string): Promise<boolean> {
  if (release || !navigator.locks) return true;
  return await new Promise((answer) => {
    void navigator.locks.request(LOCK, { ifAvailable: true }, (lock) => {
      answer(!!lock);
      if (!lock) return undefined;
      const over = new Promise<void>((resolve) => (release = resolve));
      void navigator.locks.request(lockOf(address), { mode: "shared" }, () => over);
      return over;
    });
  });
}

export function releaseCall(): void {
  release?.();
  release = undefined;
}

/** A call of that account, or of any. */
export async function isCallInOtherTab(address?: string): Promise<boolean> {
  if (release) return false;
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  return held.some(({ name }) => name === (address ? lockOf(address) : LOCK));
}
