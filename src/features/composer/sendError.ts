/** Why the last send was refused. One for the page: it shows until it is dismissed, or another one takes its place. */
import { readonly, shallowRef } from "vue";
import type { RecordingProblem } from "#features/recording/index";
import type { TextKey } from "#shared/i18n/index";

export type SendErrorKind =
  | RecordingProblem
  | "textTooLong"
  | "fileTooLarge"
  | "folder"
  | "storageFull"
  | "filesUnsent"
  | "dbNotReady"
  | "unknown";

export interface SendErrorContext {
  /** What was refused, if not the text. */
  names?: readonly string[];
  /** In MB. */
  limit?: number;
  /** What the person can report about it. */
  report?: { context: TextKey; error: unknown };
}

interface SendErrorRecord extends SendErrorContext {
  id: number;
  kind: SendErrorKind;
}

let count = 0;
const current = shallowRef<SendErrorRecord>();

export function reportSendError(kind: SendErrorKind, context?: SendErrorContext): SendErrorRecord {
  return (current.value = { id: ++count, kind, ...context });
}

/** With an id, only when that error is still the current one. */
export function clearSendError(id = current.value?.id): void {
  if (id === current.value?.id) current.value = undefined;
}

export const useSendErrorState = () => ({ current: readonly(current), clear: clearSendError });
