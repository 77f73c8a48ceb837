import { onScopeDispose } from "vue";

/**
 * Listens to an event until the surrounding component or store is disposed. VueUse has the same, but would make a guest's first
 * page larger.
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
