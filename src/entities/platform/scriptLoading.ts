import { legacyAppConfig } from "./instance";
import { LAST_LEGACY_SCRIPT, LEGACY_SCRIPTS } from "./scriptNames";

export function loadScript(src: string, timeoutMs = 15_000): Promise<HTMLScriptElement> {
  return new Promise((resolve, reject) => {
    const script = Object.assign(document.createElement("script"), { src, async: true });
    const timer = setTimeout(() => {
      script.remove();
      reject(new Error(`Script load timeout (${timeoutMs}ms): ${src}`));
    }, timeoutMs);
    script.onload = () => {
      clearTimeout(timer);
      resolve(script);
    };
    script.onerror = () => {
      clearTimeout(timer);
      reject(new Error(`Failed to load script ${src}`));
    };
    document.head.append(script);
  });
}

const missing = [...LEGACY_SCRIPTS];
let loading: Promise<void> | undefined;

/** Loads the older client's scripts, once per page. After a failure the next call goes on with what is missing. */
export function loadLegacyScripts(): Promise<void> {
  Object.assign(globalThis, { testhalvora: false, HALVORAINSTANCE: legacyAppConfig, app: legacyAppConfig });
  return (loading ??= loadInOrder());
}

async function loadInOrder(): Promise<void> {
  try {
    // all are on their way already: see src/app/beforePaint.ts
    for (; missing.length; missing.shift()) await loadScript(missing[0]);
    loadScript(LAST_LEGACY_SCRIPT).catch((error) => console.warn("[legacy]", error));
  } catch (error) {
    loading = undefined;
    console.error("Failed to load chat scripts", error);
    throw error;
  }
}
