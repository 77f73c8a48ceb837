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
