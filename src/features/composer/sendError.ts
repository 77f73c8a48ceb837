/** The last error while sending. The page shows it until the user dismisses it or another one replaces it. */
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
  /** Names of the files that were not sent. */
  names?: readonly string[];
  /** In MB. */
  limit?: number;
  /** For a bug report. */
  report?: { context: TextKey; error: unknown };
}

interface SendErrorRecord extends SendErrorContext {
  id: number;
  kind: SendErrorKind;
}

let count = 0;
const current = shallowRef<SendErrorRecord>();

export function reportSendError(kind: SendErrorKind, context?: SendErrorContext): SendErrorRecord {
  const error = { id: ++count, kind, ...context };
  current.value = error;
  return error;
}

/** With an id, clears only that error. */
export function clearSendError(id = current.value?.id): void {
  if (id === current.value?.id) current.value = undefined;
}

export const useSendErrorState = () => ({ current: readonly(current), clear: clearSendError });
