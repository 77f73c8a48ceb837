// matrix-js-sdk relies on Promise.withResolvers, which older web views and Node 20 lack.
Promise.withResolvers ??= function <T>(this: PromiseConstructor) {
  let resolve!: (value: T | PromiseLike<T>) => void;
  let reject!: (reason?: unknown) => void;
  const promise = new this<T>((a, b) => {
    resolve = a;
    reject = b;
  });
  return { promise, resolve, reject };
} as typeof Promise.withResolvers;
