import { ref } from "vue";

export const createEventsState = () => ({
  /** Counts decryptions of live events, which let the page breathe every few turns. */
  decryptionTurns: ref(0),
});
