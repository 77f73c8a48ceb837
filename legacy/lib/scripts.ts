/** Loads scripts and style sheets on demand. The content security policy allows only this origin's scripts. */
interface App {
  modules: Record<string, { module: { app?: App } }>;
}

/** On a server and in its desktop shell, the older client loads modules instead of scripts. */
const page = globalThis as unknown as {
  _Node?: unknown;
  _Desktop?: unknown;
  require?: { (path: string): any; cache: Record<string, unknown>; resolve(path: string): string };
  [name: string]: unknown;
};

function requireModule(address: string, app?: App, name?: string, provide?: string | (() => void)): void {
  const load = page.require!;
  const path = (page._Node ? "../" : "./") + address.split("?")[0];
  if (name) {
    delete load.cache[load.resolve(path)];
    const module = load(path);
    app!.modules[name] = { module };
    module.app = app;
  } else if (typeof provide === "function") {
    provide();
  } else {
    const module = load(path);
    if (provide) page[provide] = module;
  }
}

/**
 * `done` is called after the script has run. It is not called on errors. For modules, `provide` is the name of the global to set, or a
 * function that is called instead of loading the module.
 */
export function importScript(
  address: string,
  done?: () => void,
  container?: Element | null,
  app?: App,
  moduleName?: string,
  provide?: string | (() => void),
): void {
  if (page._Node || page._Desktop) {
    requireModule(address, app, moduleName, provide);
    return done?.();
  }
  const script = document.createElement("script");
  script.onload = () => done?.();
  script.src = address.includes("v=") ? address : `${address}?v=120`;
  (container ?? document.head).append(script);
}

interface ScriptItem {
  src: string;
  module?: string;
  require?: string | (() => void);
}

/** Loads the scripts one after the other. `loaded` contains the scripts that are loaded already, and is updated. */
export function importScripts(
  items: ScriptItem[],
  loaded: Record<string, boolean>,
  done?: () => void,
  container?: Element | null,
  index = 0,
  app?: App,
): void {
  const next = items.findIndex(({ src }, i) => i >= index && !loaded[src]);
  if (next < 0) return done?.();
  const { src, module, require } = items[next];
  const loadNext = () => {
    loaded[src] = true;
    importScripts(items, loaded, done, container, next + 1, app);
  };
  importScript(src, loadNext, container, app, module, require);
}

export function importCss(address: string, target: Document = document): void {
  const link = Object.assign(target.createElement("link"), { rel: "stylesheet", href: `${address}?v=118` });
  target.body.append(link);
}

/** Runs a task when the browser is idle. */
export function ricfbl(task: () => void): void {
  if ("requestIdleCallback" in globalThis) requestIdleCallback(() => task());
  else setTimeout(task, 10);
}
