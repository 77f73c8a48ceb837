import { ref } from "vue";

export const createEventsState = () => ({
  /** Counts decryptions: after every few, the page yields to the event loop. */
  decryptionCount: ref(0),
});
