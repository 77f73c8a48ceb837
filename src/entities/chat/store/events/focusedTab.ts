/** While the user looks at one tab, the account's other ones keep their notices to themselves. */
import { onScopeDispose, watch } from "vue";
import type { ChatState } from "../state";

const lockOf = ({ accountAddress }: ChatState) => `in-front:${accountAddress.value}`;

/** The tab in front holds a lock that the others can see. */
export function watchTabFocus(state: ChatState): void {
  if (!globalThis.navigator?.locks || typeof document === "undefined") return;
  let release: (() => void) | undefined;
  const leave = () => {
    release?.();
    release = undefined;
  };
  const check = () => {
    if (document.visibilityState !== "visible" || !document.hasFocus()) return leave();
    if (release) return;
    const inFront = new Promise<void>((resolve) => (release = resolve));
    void navigator.locks.request(lockOf(state), { mode: "shared" }, () => inFront);
  };
  const listening = new AbortController();
  const { signal } = listening;
  for (const event of ["focus", "blur"]) addEventListener(event, check, { signal });
  document.addEventListener("visibilitychange", check, { signal });
  watch(
    state.accountAddress,
    () => {
      leave();
      check();
    },
    { immediate: true },
  );
  onScopeDispose(() => {
    listening.abort();
    leave();
  });
}

export async function isAnyTabFocused(state: ChatState): Promise<boolean> {
  const { held = [] } = (await globalThis.navigator?.locks?.query()) ?? {};
  return held.some(({ name }) => name === lockOf(state));
}
