/**
 * Resolves once the script has run. Browsers hand out the failure of a preload, which may be from before the network came back,
 * to the first who asks for the script: so that one asks twice.
 */
export function loadScript(src: string, timeoutMs = 15_000, isFirst = true): Promise<HTMLScriptElement> {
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
      if (isFirst) resolve(loadScript(src, timeoutMs, false));
      else reject(new Error(`Failed to load script ${src}`));
    };
    document.head.append(script);
  });
}
