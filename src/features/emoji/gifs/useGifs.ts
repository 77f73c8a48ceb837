import { useDebounceFn } from "@vueuse/core";
import { onScopeDispose, reactive, watch } from "vue";
import { findGifs, type GifItem } from "./gifService";

const TYPING_PAUSE_MS = 500;

/** Loads search results page by page. Responses to earlier searches are ignored. */
export function useGifs() {
  const state = reactive({ query: "", gifs: [] as GifItem[], next: "", isLoading: false, hasFailed: false });
  let search = 0;
  onScopeDispose(() => search++);

  async function load(isFirst: boolean): Promise<void> {
    if (!isFirst && (state.isLoading || !state.next)) return;
    const current = isFirst ? ++search : search;
    state.isLoading = true;
    state.hasFailed = false;
    try {
      const page = await findGifs(state.query.trim(), isFirst ? "" : state.next);
      if (current !== search) return;
      state.gifs = isFirst ? page.gifs : [...state.gifs, ...page.gifs];
      state.next = page.next;
    } catch (error) {
      if (current !== search) return;
      console.error("Failed to load GIFs:", error);
      state.hasFailed = true;
      if (isFirst) state.gifs = []; // results of another search
    }
    state.isLoading = false;
  }

  const start = () => load(true);
  watch(() => state.query, useDebounceFn(start, TYPING_PAUSE_MS));
  void start();
  return { state, loadMore: () => load(false), retry: () => load(!state.gifs.length) };
}
