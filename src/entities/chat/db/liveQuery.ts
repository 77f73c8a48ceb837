import { liveQuery } from "dexie";
import { onScopeDispose, ref, shallowRef, watch, type Ref, type ShallowRef, type WatchSource } from "vue";

export interface LiveQuery<Result> {
  /** The last result. */
  data: ShallowRef<Result>;
  /** The first result has arrived. */
  isReady: Ref<boolean>;
  /** Set once repeating has not helped. */
  error: ShallowRef<Error | null>;
  reset(value: Result): void;
}

const MAX_RETRIES = 3;

/**
 * A database query as reactive state: it runs again whenever data that it read changes, and whenever the dependencies do. It
 * ends with the scope that it was created in.
 */
export function useLiveQuery<Result>(
  query: () => Result | Promise<Result>,
  dependencies: WatchSource | WatchSource[] | undefined,
  initialValue: Result,
): LiveQuery<Result> {
  const data = shallowRef(initialValue);
  const isReady = ref(false);
  const error = shallowRef<Error | null>(null);
  let stop = () => {};

  function show(result: Result): void {
    data.value = result;
    isReady.value = true;
    error.value = null;
  }

  /**
   * One run of the query, and the next one when the data have changed. Dexie drops a run during which they change and starts
   * over, so while much is written nothing would ever be shown; here each run ends, is shown, and is followed by another.
   */
  function run(retries: number): void {
    stop();
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isBegun = false;
    let ended: { result: Result } | undefined;
    // Dexie follows a query past its first `await` only when the function itself is an async one
    const subscription = liveQuery(async () => {
      if (!isBegun) {
        isBegun = true;
        return (ended = { result: await query() });
      }
      // Called again: the data are others by now. The views have to learn of it outside of this query. It may also happen while
      // the first run still reads: of what a second one reads beside it, Dexie can lose track, and never tell of its changes.
      timer ??= setTimeout(() => {
        if (ended) show(ended.result);
        run(0);
      });
      return ended;
    }).subscribe({
      next: (last) => last && show(last.result),
      error(reason: unknown) {
        const failure = reason instanceof Error ? reason : new Error(String(reason));
        console.error("[useLiveQuery] query error:", failure);
        if (retries === MAX_RETRIES) return void (error.value = failure);
        const delay = 1000 * 2 ** retries;
        console.warn(`[useLiveQuery] retrying (${retries + 1}/${MAX_RETRIES}) in ${delay}ms`);
        timer = setTimeout(() => run(retries + 1), delay);
      },
    });
    stop = () => {
      clearTimeout(timer);
      subscription.unsubscribe();
    };
  }

  run(0);
  if (dependencies) {
    watch(dependencies, () => {
      error.value = null;
      run(0);
    });
  }
  onScopeDispose(() => stop());
  return { data, isReady, error, reset: (value) => void (data.value = value) };
}
