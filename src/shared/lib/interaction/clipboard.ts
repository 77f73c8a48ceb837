import { translate, type TextKey } from "#shared/i18n/index";
import { useToast } from "../page/toast";

/** Rejects when the browser refuses; the caller tells the user. */
export async function copyToClipboard(text: string): Promise<void> {
  try {
    return await navigator.clipboard.writeText(text);
  } catch {
    // missing on plain http, or not permitted: the older way may still work
  }
  const focused = document.activeElement as HTMLElement | null;
  const field = document.createElement("textarea");
  field.value = text;
  field.readOnly = true;
  field.style.cssText = "position: absolute; left: -9999px";
  document.body.append(field);
  try {
    field.select();
    if (!document.execCommand("copy")) throw new Error("execCommand_copy_failed");
  } finally {
    field.remove();
    focused?.focus({ preventScroll: true });
  }
}

/**
 * Copies a text and shows a toast about the result, or if `done` is null, only about a failure. False when the browser
 * refused.
 */
export async function copyText(
  text: string,
  done: TextKey | null = "chat.copiedToClipboard",
  failed: TextKey = "chat.copyFailed",
): Promise<boolean> {
  const { toast } = useToast();
  try {
    await copyToClipboard(text);
  } catch (error) {
    console.warn("[clipboard] not copied:", error);
    toast(translate(failed), "error");
    return false;
  }
  if (done) toast(translate(done), "success");
  return true;
}
