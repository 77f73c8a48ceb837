/**
 * Screens, and other code, that come when they are first needed, or once the page has nothing else to do: then they are there
 * at once, and without a connection too.
 */
import { defineAsyncComponent, defineComponent, type AsyncComponentLoader, type Component } from "vue";
import { followEvent } from "../page/followEvent";
import { isServerReachable, offerReload } from "./chunkErrors";
import { sleep } from "../async/timeout";

const RETRY_MS = 2000;

type Load = () => Promise<unknown>;

const loaders = new Set<Load>();
let areLoaded = false;

/** For code that has to be there when the network or, after an update, the server no longer gives it. */
export function prefetchWhenIdle(load: Load): void {
  // many a component makes its own anew each time that it is shown, and would be kept with them
  if (!areLoaded) loaders.add(load);
}

/** Whole screens name what stands for them meanwhile, and come as soon as they can. */
export function lazyComponent<T extends Component>(loader: AsyncComponentLoader<T>, loadingComponent?: Component) {
  prefetchWhenIdle(loader);
  /** A device that changes networks needs but a second try. What is refused with a connection, too, only a new start brings. */
  async function onError(_error: Error, retry: () => void, fail: () => void, attempts: number): Promise<void> {
    if (attempts > 1) {
      void offerReload(); // or it says that there is no connection
      if (!loadingComponent || (await isServerReachable())) return fail();
      while (!(await isServerReachable())) await sleep(RETRY_MS);
    }
    retry();
  }
  return defineAsyncComponent({ loader, loadingComponent, onError });
}

/** Stands for what is on the page before it is opened: that, too, comes as soon as it can. */
export const nothing = () => null;

/** The same for what covers the page. Whoever does something else meanwhile no longer waits for it. */
export const cancelableLoading = defineComponent((_props: object, { attrs }) => {
  for (const type of ["pointerdown", "keydown"]) followEvent(window, type, () => (attrs.onClose as () => void)());
  return () => null;
});

/** One after the other. What fails is tried again when it is opened. */
export async function prefetchComponents(): Promise<void> {
  for (const load of loaders) {
    await load().catch(() => {});
    loaders.delete(load);
  }
  areLoaded = true;
}
