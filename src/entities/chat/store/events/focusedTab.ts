/** Tells the account's tabs whether the user looks at one of them. The others then show no notifications. */
import { onScopeDispose, watch } from "vue";
import type { ChatState } from "../state";

const lockOf = ({ accountAddress }: ChatState) => `in-front:${accountAddress.value}`;

/** The focused tab holds a lock, which the other tabs can query. */
export function watchTabFocus(state: ChatState): void {
  if (!globalThis.navigator?.locks || typeof document === "undefined") return;
  let release: (() => void) | undefined;
  const unlock = () => {
    release?.();
    release = undefined;
  };
  const update = () => {
    if (document.visibilityState !== "visible" || !document.hasFocus()) return unlock();
    if (release) return;
    const untilUnfocused = new Promise<void>((resolve) => (release = resolve));
    void navigator.locks.request(lockOf(state), { mode: "shared" }, () => untilUnfocused);
  };
  const listeners = new AbortController();
  const { signal } = listeners;
  for (const event of ["focus", "blur"]) addEventListener(event, update, { signal });
  document.addEventListener("visibilitychange", update, { signal });
  watch(
    state.accountAddress,
    () => {
      unlock();
      update();
    },
    { immediate: true },
  );
  onScopeDispose(() => {
    listeners.abort();
    unlock();
  });
}

export async function isAnyTabFocused(state: ChatState): Promise<boolean> {
  const { held = [] } = (await globalThis.navigator?.locks?.query()) ?? {};
  return held.some(({ name }) => name === lockOf(state));
}
