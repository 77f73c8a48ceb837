/** Opens and closes the dialog for reporting a problem. It is mounted once, beside the pages of the account. */
import { readonly, ref } from "vue";
import { settings } from "#shared/config/settings";
import { translate, type TextKey } from "#shared/i18n/index";
import { useToast } from "./toast";

/** Without an issue tracker in the settings, no screen offers to report a problem. */
export const canReport = !!settings.issueTracker;

const isOpen = ref(false);
const prefillContext = ref("");
const prefillError = ref("");

function describe(error: unknown): string {
  if (error instanceof Error) return `${error.name}: ${error.message}`;
  return error ? String(error) : "";
}

/** `context` says what did not work, in the user's language. */
function open({ context = "", error }: { context?: string; error?: unknown } = {}): void {
  prefillContext.value = context;
  prefillError.value = describe(error);
  isOpen.value = true;
}

function close(): void {
  isOpen.value = false;
  prefillContext.value = prefillError.value = "";
}

export const useBugReportDialog = () => ({
  isOpen: readonly(isOpen),
  prefillContext: readonly(prefillContext),
  prefillError: readonly(prefillError),
  open,
  close,
});

/** Shows what failed, with a button to report it. `context` describes the failure in the report. */
export function toastFailure(text: TextKey, error: unknown, context = text): void {
  const { toast } = useToast();
  if (!canReport) return toast(translate(text), "error");
  const label = translate("chat.decryptError.reportProblem");
  toast(translate(text), "error", 6000, { label, run: () => open({ context: translate(context), error }) });
}
