import { computed, ref, shallowRef } from "vue";

/** 0 idle, 1 loading, 2 success, 3 error. */
export type FetchState = 0 | 1 | 2 | 3;

/**
 * An asynchronous function with reactive progress. `execute` never rejects: after a failure it resolves to undefined, and
 * `error` holds the reason. With several calls at a time, the last one to end sets the state.
 */
export function useAsyncAction<Arguments extends unknown[], Result>(fn: (...args: Arguments) => Promise<Result>) {
  const data = shallowRef<Result | null>(null);
  const error = shallowRef<unknown>(null);
  const fetchState = ref<FetchState>(0);

  async function execute(...args: Arguments): Promise<Result | undefined> {
    fetchState.value = 1;
    error.value = null;
    data.value = null;
    try {
      const result = await fn(...args);
      data.value = result;
      fetchState.value = 2;
      return result;
    } catch (thrown) {
      error.value = thrown;
      fetchState.value = 3;
      return undefined;
    }
  }

  return { data, error, fetchState, isLoading: computed(() => fetchState.value === 1), execute };
}
