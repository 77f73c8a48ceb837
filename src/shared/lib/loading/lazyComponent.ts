/**
 * Code that loads when it is first needed, or once the page is idle. After that it opens at once, also without a connection or
 * after an update of the server.
 */
import { defineAsyncComponent, defineComponent, type AsyncComponentLoader, type Component } from "vue";
import { useEventListener } from "../page/eventListener";
import { isServerReachable, offerReload } from "./chunkErrors";
import { sleep } from "../async/timeout";

const RETRY_MS = 2000;

type Load = () => Promise<unknown>;

const loaders = new Set<Load>();
let areLoaded = false;

/** `prefetchComponents` will call the function. */
export function prefetchWhenIdle(load: Load): void {
  // after the prefetch, the set would only grow: a component that calls this in its setup adds a function for each instance
  if (!areLoaded) loaders.add(load);
}

/**
 * A component that is loaded when it is first rendered. If two attempts fail without a connection, a component with a
 * `loadingComponent` waits until the connection is back. Any other gives up.
 */
export function lazyComponent<T extends Component>(loader: AsyncComponentLoader<T>, loadingComponent?: Component) {
  prefetchWhenIdle(loader);
  /** After a change of networks, only the first attempt fails. If the second one fails with a connection, only a reload helps. */
  async function onError(_error: Error, retry: () => void, fail: () => void, attempts: number): Promise<void> {
    if (attempts > 1) {
      void offerReload(); // without a connection, the notice says so instead
      if (!loadingComponent || (await isServerReachable())) return fail();
      while (!(await isServerReachable())) await sleep(RETRY_MS);
    }
    retry();
  }
  return defineAsyncComponent({ loader, loadingComponent, onError });
}

/**
 * The `loadingComponent` of components that are mounted before they open. They must wait for the connection, since they are not
 * mounted again when they open.
 */
export const invisibleLoading = () => null;

/** The `loadingComponent` of components that cover the page. Any press or key emits `close`, so that they no longer open. */
export const cancelableLoading = defineComponent((_props: object, { attrs }) => {
  for (const type of ["pointerdown", "keydown"]) useEventListener(window, type, () => (attrs.onClose as () => void)());
  return () => null;
});

/** One after the other. Code that fails to load is requested again when it is needed. */
export async function prefetchComponents(): Promise<void> {
  for (const load of loaders) {
    await load().catch(() => {});
    loaders.delete(load);
  }
  areLoaded = true;
}
