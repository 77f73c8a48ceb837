/** The app-ready gate: background work waits for the first room list. It opens once per page and stays open. */
let release!: () => void;
const released = new Promise<void>((resolve) => (release = resolve));

export const markAppReady = (): void => release();

/** Resolves when the gate is open, after `ms` at the latest. */
export function afterAppReady(ms: number): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, ms);
    void released.then(() => {
      clearTimeout(timer);
      resolve();
    });
  });
}
