import { ref, shallowRef } from "vue";

export const createEventsState = () => ({
  /** Another one as soon as something arrives in the open room that was missed; resolves when it is stored. */
  missedNews: shallowRef<Promise<unknown>>(Promise.resolve()),
  /** Some of them are still being stored. */
  takesMissedNews: ref(false),
  /** Counts decryptions of live events, which let the page breathe every few turns. */
  decryptionTurns: ref(0),
});
