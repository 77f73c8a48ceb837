/** Lets background work wait until the room list shows for the first time. */
let release!: () => void;
const released = new Promise<void>((resolve) => (release = resolve));

export const markAppReady = (): void => release();

/** Resolves once `markAppReady` was called, after `ms` at the latest. */
export function afterAppReady(ms: number): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, ms);
    void released.then(() => {
      clearTimeout(timer);
      resolve();
    });
  });
}
