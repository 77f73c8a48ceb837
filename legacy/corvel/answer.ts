/** Callbacks outside, promises inside. Each callback is called once. */
export type Done<T = void> = (result: T | null, error?: unknown) => void;
export type ErrorFirst<T = void> = (error: unknown, result?: T) => void;

const untold = (error: unknown) => console.warn("[corvel]", error);

export const resultFirst = <T>(work: Promise<T>, done?: Done<T>): void =>
  void work.then(
    (result) => done?.(result),
    (error: unknown) => (done ? done(null, error) : untold(error)),
  );

export const errorFirst = <T>(work: Promise<T>, done?: ErrorFirst<T>): void =>
  void work.then(
    (result) => done?.(null, result),
    (error: unknown) => (done ? done(error) : untold(error)),
  );
