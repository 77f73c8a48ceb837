/** Functions that `legacy/api.ts` publishes for pages of the older client. */

/** Runs the step on each item in turn and takes the items from the list as it goes. */
export async function sequence<T, R>(
  items: T[] | undefined,
  step: (item: T) => Promise<R>,
  results: R[] = [],
): Promise<R[]> {
  while (items?.length) {
    results.push(await step(items[0]));
    items.shift();
  }
  return results;
}

/** False when the phone shell or the browser knows of no connection. */
export function isonline(): boolean {
  const { onLine, connection } = navigator as Navigator & { connection?: { type?: string } };
  return "cordova" in globalThis ? connection?.type !== "none" : onLine !== false;
}
