/** Why the last send was refused. One for the page: it shows until it is dismissed, or another one takes its place. */
import { readonly, shallowRef } from "vue";

export type SendErrorKind = "textTooLong" | "dbNotReady" | "unknown";

interface SendErrorRecord {
  id: number;
  kind: SendErrorKind;
}

let count = 0;
const current = shallowRef<SendErrorRecord>();

export function reportSendError(kind: SendErrorKind): SendErrorRecord {
  return (current.value = { id: ++count, kind });
}

/** With an id, only when that error is still the current one. */
export function clearSendError(id = current.value?.id): void {
  if (id === current.value?.id) current.value = undefined;
}

export const useSendErrorState = () => ({ current: readonly(current), clear: clearSendError });
