import { orNewStart } from "#shared/lib/missingCode";

/** Browsers remember what they could not load: without it there is no chat until the page starts anew. */
export const loadLibrary = () => orNewStart(import("./library"));
