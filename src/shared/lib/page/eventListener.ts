import { onScopeDispose } from "vue";

/**
 * Listens to an event until the surrounding component or store is disposed. VueUse's function of the same name would make a guest's
 * first page larger.
 */
export function useEventListener<E extends Event>(
  target: EventTarget,
  type: string,
  listener: (event: E) => void,
  capture = false,
): void {
  target.addEventListener(type, listener as EventListener, capture);
  onScopeDispose(() => target.removeEventListener(type, listener as EventListener, capture));
}
