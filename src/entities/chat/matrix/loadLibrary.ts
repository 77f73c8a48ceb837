import { reloadOrOffer } from "#shared/lib/loading/chunkErrors";

/** Browsers cache a failed import, so the chat works again only after a reload. */
export const loadLibrary = () =>
  import("./library").catch((error: unknown) => {
    if (navigator.onLine) void reloadOrOffer();
    throw error;
  });
