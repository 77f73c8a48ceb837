/**
 * Resolves once the script has run. The first failure may be that of an earlier preload, which browsers reuse although the
 * network is back. So the script is requested twice.
 */
export function loadScript(src: string, timeoutMs = 15_000, mayRetry = true): Promise<HTMLScriptElement> {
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
      if (mayRetry) resolve(loadScript(src, timeoutMs, false));
      else reject(new Error(`Failed to load script ${src}`));
    };
    document.head.append(script);
  });
}
