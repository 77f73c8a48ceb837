import { liveQuery } from "dexie";
import { onScopeDispose, ref, shallowRef, watch, type Ref, type ShallowRef, type WatchSource } from "vue";

export interface LiveQuery<Result> {
  /** The last result. */
  data: ShallowRef<Result>;
  /** Whether there has been a result. */
  isReady: Ref<boolean>;
  /** Set once all retries have failed. */
  error: ShallowRef<Error | null>;
  reset(value: Result): void;
}

const MAX_RETRIES = 3;

/**
 * A database query as reactive state. It runs again when data that it has read changes, and when the dependencies change. It
 * ends with the effect scope in which it was created.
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
   * Runs the query once, and again after its data has changed. When data changes during a run, Dexie would discard the result
   * and start again: during many writes, nothing would be shown. Here each run is completed and shown before the next.
   */
  function run(retries: number): void {
    stop();
    let timer: ReturnType<typeof setTimeout> | undefined;
    let hasStarted = false;
    let completed: { result: Result } | undefined;
    // Dexie observes what is read after the first `await` only if this is an async function
    const subscription = liveQuery(async () => {
      if (!hasStarted) {
        hasStarted = true;
        completed = { result: await query() };
        return completed;
      }
      // Dexie calls this again when the data has changed, maybe while the first run is still reading. The next run starts in a
      // new subscription, since Dexie can miss changes of data that is read by two runs at once.
      timer ??= setTimeout(() => {
        if (completed) show(completed.result);
        run(0);
      });
      return completed;
    }).subscribe({
      next: (last) => last && show(last.result),
      error(reason: unknown) {
        const failure = reason instanceof Error ? reason : new Error(String(reason));
        console.error("[useLiveQuery] query error:", failure);
        if (retries === MAX_RETRIES) {
          error.value = failure;
          return;
        }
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
