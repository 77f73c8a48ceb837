/** All tabs of a browser ring, and one of them can be in a call. */
const LOCK = "kavro-chat:call";

/** Tells this tab's part in a call from that of others: they all share one device id. */
export const callTabId: string = crypto.randomUUID();

let release: (() => void) | undefined;

/** False when another tab is in a call. */
export async function claimCall(): Promise<boolean> {
  if (release || !navigator.locks) return true;
  return await new Promise((answer) => {
    void navigator.locks.request(LOCK, { ifAvailable: true }, (lock) => {
      answer(!!lock);
      return lock && new Promise<void>((resolve) => (release = resolve));
    });
  });
}

export function releaseCall(): void {
  release?.();
  release = undefined;
}

export async function isCallInOtherTab(): Promise<boolean> {
  if (release) return false;
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  return held.some(({ name }) => name === LOCK);
}
