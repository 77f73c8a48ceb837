/** Listeners for the connection, the focus and the user's relations to other accounts, by name. */
import type { Platform } from "../platform";

/**
 * An entry may be null or undefined; the loops below skip it, so a listener can be switched off
 * without deleting its name.
 */
type Listeners<T extends unknown[] = []> = Record<string, ((...values: T) => void) | null | undefined>;

export function createListeners(platform: Platform) {
  const { app } = platform;
  // `focus` and `unfocus` loop over these same objects. Add listeners as keys; a new object
  // assigned to the returned property would never be called.
  const _focus: Listeners<[secondsAway: number]> = {};
  const _unfocus: Listeners = {};
  const relations = "anysubscribe subscribe unsubscribe subscribePrivate blocking unblocking".split(" ");
  return {
    online: { _app: () => app.options.successHandler?.({ online: true }) } as Listeners,
    offline: {} as Listeners,
    _focus,
    _unfocus,
    focus: (secondsAway: number): void =>
      app.user.isState((isSignedIn) => {
        if (!isSignedIn) return;
        // Runs before the listeners, and only for a signed-in user. `unfocus` has no such
        // condition.
        platform.update();
        for (const listener of Object.values(_focus)) listener?.(secondsAway);
      }),
    unfocus: (): void => {
      for (const listener of Object.values(_unfocus)) listener?.();
    },
    api: { actions: Object.fromEntries(relations.map((name): [string, Listeners] => [name, {}])) },
  };
}
