/**
 * Screens, and other code, that come when they are first needed, or once the page has nothing else to do: then they are there
 * at once, and without a connection too.
 */
import { defineAsyncComponent, type AsyncComponentLoader, type Component } from "vue";
import { offerNewStart } from "./missingCode";

type Load = () => Promise<unknown>;

const loaders = new Set<Load>();
let areLoaded = false;

/** For code that has to be there when the network or, after an update, the server no longer gives it. */
export function loadLater(load: Load): void {
  // many a component makes its own anew each time that it is shown, and would be kept with them
  if (!areLoaded) loaders.add(load);
}

/** Whole screens name what stands for them meanwhile. */
export function laterComponent<T extends Component>(load: AsyncComponentLoader<T>, loadingComponent?: Component) {
  loadLater(load);
  const loader = () =>
    load().catch((error: unknown) => {
      void offerNewStart();
      throw error;
    });
  return defineAsyncComponent({ loader, loadingComponent });
}

/** One after the other. What fails is tried again when it is opened. */
export async function loadLaterComponents(): Promise<void> {
  for (const load of loaders) {
    await load().catch(() => {});
    loaders.delete(load);
  }
  areLoaded = true;
}
