/** Hands something to another application, or at least copies it. */
import { isNative } from "#shared/native/platform";
import { ShareSheet, type SharedThing } from "#shared/native/shareSheet";
import { copyText } from "./clipboard";

/** Which error says "the user has changed their mind" differs from shell to shell. */
function isCancelled(error: unknown): boolean {
  const { name, code, message, errorMessage } = (error ?? {}) as Record<string, string | undefined>;
  if (name === "AbortError" || code === "ERR_CANCELED") return true;
  return /cancel|dismiss|user denied/i.test(message || errorMessage || "");
}

/** True once the other application has it. */
export async function share(thing: SharedThing): Promise<boolean> {
  const { title, text, url } = thing;
  try {
    if (isNative) await ShareSheet.share(thing);
    else if ("share" in navigator) await navigator.share({ title, text, url });
    else throw new Error("nothing to share with");
    return true;
  } catch (error) {
    if (isCancelled(error)) return false;
    if (isNative || "share" in navigator) console.error("[share] failed:", error);
    const words = url || text;
    if (words) await copyLink(words);
    return false;
  }
}

/** Says whether it worked. */
export const copyLink = (link: string): Promise<boolean> => copyText(link, "share.linkCopied", "share.copyFailed");
