/**
 * The tabs in which an account's chat runs. Whoever signs out lets the others take their leave first: one of them may be in a
 * call, whose end the server takes only while the token is valid.
 */
const LEAVING_MS = 3000;

const lockOf = (address: string) => `kavro-chat:chat of ${address}`;

/** This tab has left the account once `left` resolves. */
export function stayUntil(address: string, left: Promise<void>): void {
  navigator.locks?.request(lockOf(address), { mode: "shared" }, () => left).catch(() => {});
}

/** A tab that sleeps is not waited for. */
export async function whenTabsLeft(address: string): Promise<void> {
  const signal = AbortSignal.timeout(LEAVING_MS);
  await navigator.locks?.request(lockOf(address), { signal }, () => {}).catch(() => {});
}
