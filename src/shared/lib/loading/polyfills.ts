// What older web views and Node 20 lack. matrix-js-sdk relies on Promise.withResolvers.
Promise.withResolvers ??= function <T>(this: PromiseConstructor) {
  let resolve!: (value: T | PromiseLike<T>) => void;
  let reject!: (reason?: unknown) => void;
  const promise = new this<T>((a, b) => {
    resolve = a;
    reject = b;
  });
  return { promise, resolve, reject };
} as typeof Promise.withResolvers;

URL.parse ??= (url, base) => {
  try {
    return new URL(url, base);
  } catch {
    return null;
  }
};
URL.canParse ??= (url, base) => URL.parse(url, base) !== null;

/** Unlike the browser's own, it keeps its listeners until one of the signals aborts. */
AbortSignal.any ??= (signals) => {
  const controller = new AbortController();
  const { signal } = controller;
  for (const one of signals) {
    const follow = () => controller.abort(one.reason);
    if (one.aborted) follow();
    else one.addEventListener("abort", follow, { signal });
  }
  return signal;
};

if (globalThis.Element)
  Element.prototype.checkVisibility ??= function (this: Element) {
    return this.getClientRects().length > 0;
  };
