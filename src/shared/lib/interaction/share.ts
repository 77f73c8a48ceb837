/** Shares a text or link with another application, or copies it where the browser can't share. */
import { isNative } from "#shared/native/platform";
import { ShareSheet, type ShareOptions } from "#shared/native/shareSheet";
import { copyText } from "./clipboard";

/** Whether the user closed the share sheet. The error for that differs between shells. */
function isCancelled(error: unknown): boolean {
  const { name, code, message, errorMessage } = (error ?? {}) as Record<string, string | undefined>;
  if (name === "AbortError" || code === "ERR_CANCELED") return true;
  return /cancel|dismiss|user denied/i.test(message || errorMessage || "");
}

/** True when the other application has received it. */
export async function share(options: ShareOptions): Promise<boolean> {
  const { title, text, url } = options;
  try {
    if (isNative) await ShareSheet.share(options);
    else if ("share" in navigator) await navigator.share({ title, text, url });
    else throw new Error("nothing to share with");
    return true;
  } catch (error) {
    if (isCancelled(error)) return false;
    if (isNative || "share" in navigator) console.error("[share] failed:", error);
    const linkOrText = url || text;
    if (linkOrText) await copyLink(linkOrText);
    return false;
  }
}

/** Shows a toast about the result. */
export const copyLink = (link: string): Promise<boolean> => copyText(link, "share.linkCopied", "share.copyFailed");
