import { legacyAppConfig } from "./instance";

/** In the order in which they build on each other. Each is compiled from legacy/NAME.ts. */
const SCRIPTS = ["functionsfirst", "btc17", "sdk", "actions", "kit", "api", "resoursesdbls", "resoursesdb"];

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

let loading: Promise<void> | undefined;

/** Loads the older client's scripts, once per page; a failed load stays failed until the page is loaded again. */
export function loadLegacyScripts(): Promise<void> {
  Object.assign(globalThis, { testhalvora: false, HALVORAINSTANCE: legacyAppConfig, app: legacyAppConfig });
  return (loading ??= loadInOrder());
}

async function loadInOrder(): Promise<void> {
  // relative to the page, which lies in a folder of its own in the desktop shell
  const urls = SCRIPTS.map((name) => `./legacy/${name}.js`);
  // fetched side by side, run one after the other
  for (const href of urls)
    document.head.append(Object.assign(document.createElement("link"), { rel: "preload", as: "script", href }));
  try {
    for (const url of urls) await loadScript(url);
  } catch (error) {
    console.error("Failed to load chat scripts", error);
    throw error;
  }
}
