import { shallowRef } from "vue";
import { torIsRequired } from "#shared/native/tor";

/** Whether a call may show the person's address. Whoever shows the question calls this with the answer. */
export const directCallQuestion = shallowRef<((agreed: boolean) => void) | null>(null);

/** A call connects two devices past Tor. Who wants everything to go through it decides at each call. */
export async function agreesToDirectCall(): Promise<boolean> {
  if (!torIsRequired()) return true;
  directCallQuestion.value?.(false);
  const { promise, resolve } = Promise.withResolvers<boolean>();
  directCallQuestion.value = (agreed) => {
    directCallQuestion.value = null;
    resolve(agreed);
  };
  return promise;
}
