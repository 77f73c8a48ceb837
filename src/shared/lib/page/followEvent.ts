import { onScopeDispose } from "vue";

/**
 * Listens until the component or store that is being set up ends. For what a guest's first page needs: VueUse, which has
 * the like, comes as a whole, and later.
 */
export function followEvent<E extends Event>(
  target: EventTarget,
  type: string,
  listener: (event: E) => void,
  capture = false,
): void {
  target.addEventListener(type, listener as EventListener, capture);
  onScopeDispose(() => target.removeEventListener(type, listener as EventListener, capture));
}
