/** Whom the page tells that the connection, the user's attention or an account's relations have changed. */
import type { Platform } from "../platform";

/**
 * An entry may be set to null to silence it; the calls below skip such entries.
 */
type Table<T extends unknown[] = []> = Record<string, ((...values: T) => void) | null | undefined>;

export function listeners(platform: Platform) {
  const { app } = platform;
  const _focus: Table<[secondsAway: number]> = {};
  const _unfocus: Table = {};
  const relations = "anysubscribe subscribe unsubscribe subscribePrivate blocking unblocking".split(" ");
  return {
    online: { _app: () => app.options.successHandler?.({ online: true }) } as Table,
    offline: {} as Table,
    _focus,
    _unfocus,
    // The platform is updated before the listeners run, and nobody is told while signed out.
    // `unfocus` makes no such check.
    focus: (secondsAway: number): void =>
      app.user.isState((isSignedIn) => {
        if (!isSignedIn) return;
        platform.update();
        for (const listener of Object.values(_focus)) listener?.(secondsAway);
      }),
    unfocus: (): void => {
      // Values are read at the time of the call, so listeners added later are included.
      for (const listener of Object.values(_unfocus)) listener?.();
    },
    api: { actions: Object.fromEntries(relations.map((name): [string, Table] => [name, {}])) },
  };
}
