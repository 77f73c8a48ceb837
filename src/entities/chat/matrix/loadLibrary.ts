import { reloadOrOffer } from "#shared/lib/loading/chunkErrors";

/** Browsers remember what they could not load: without it there is no chat until the page starts anew. */
export const loadLibrary = () =>
  import("./library").catch((error: unknown) => {
    if (navigator.onLine) void reloadOrOffer();
    throw error;
  });
