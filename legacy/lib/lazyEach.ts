/** Runs asynchronous tasks for the items of a list, and reports their results by callbacks. */

type Callback = (...args: any[]) => void;

interface ElementHandlers {
  success?: Callback;
  fail?: Callback;
  after?: Callback;
  [other: string]: unknown;
}

export interface LazyEachOptions<T> {
  array?: T[];
  /** Starts the task for one item. It must call one of the given callbacks once. */
  action: (each: { item: T; success: Callback; fail: Callback } & Record<string, any>, position: number) => void;
  each?: ElementHandlers;
  all?: { before?: Callback; success?: Callback; fail?: Callback; after?: Callback };
  /** Runs the tasks one after the other. */
  sync?: boolean;
  /** Runs all tasks at once, but calls the callbacks in the order of the items. */
  syncCallbacks?: boolean;
}

const ORDER_CHECK_MS = 10;

export function lazyEach<T>(options: LazyEachOptions<T>): void {
  const { array = [], action, each = {}, all = {}, sync, syncCallbacks } = options;
  if (!array.length) return all.success?.();
  let completed = 0;
  let hasFailed = false;

  function end() {
    (hasFailed ? all.fail : all.success)?.(options);
    all.after?.(options);
  }

  function complete(kind: "success" | "fail" | "after", position: number, args: unknown[]) {
    completed++;
    if (kind === "fail") hasFailed = true;
    each[kind]?.(array[position], completed, array.length, args, position);
    if (sync && position + 1 < array.length) start(position + 1);
    else if (sync || completed === array.length) end();
  }

  function start(position: number) {
    const completion = (kind: "success" | "fail" | "after") =>
      function completeInOrder(...args: unknown[]) {
        if (sync || !syncCallbacks || completed >= position) complete(kind, position, args);
        else setTimeout(completeInOrder, ORDER_CHECK_MS, ...args);
      };
    const element = { ...each, item: array[position], success: completion("success"), fail: completion("fail") };
    action(each.after ? { ...element, after: completion("after") } : element, position);
  }

  all.before?.(options);
  if (sync) start(0);
  else for (let position = 0; position < array.length; position++) start(position);
}

/** Calls all functions, and then `done` once each has called back. */
export function lazyActions(actions: ((back: Callback) => void)[], done: Callback): void {
  lazyEach({ array: actions, action: ({ item, success }) => item(success), all: { success: done } });
}
