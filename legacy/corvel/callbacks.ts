/** The older client passes callbacks to functions that are `async` here. Each callback is called once. */
export type Done<T = void> = (result: T | null, error?: unknown) => void;
export type ErrorFirst<T = void> = (error: unknown, result?: T) => void;

const logError = (error: unknown) => console.warn("[corvel]", error);

export const callBack = <T>(promise: Promise<T>, done?: Done<T>): void =>
  void promise.then(
    (result) => done?.(result),
    (error: unknown) => (done ? done(null, error) : logError(error)),
  );

export const callBackErrorFirst = <T>(promise: Promise<T>, done?: ErrorFirst<T>): void =>
  void promise.then(
    (result) => done?.(null, result),
    (error: unknown) => (done ? done(error) : logError(error)),
  );
