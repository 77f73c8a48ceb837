/** Loads what the older client's pages need later on. A browser takes scripts from this application's own origin only. */
interface App {
  modules: Record<string, { module: { app?: App } }>;
}

/** The older client also runs on a server and in a desktop shell of its own, where modules are loaded instead. */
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

/** `done` is called once the script has run; never when it can't be loaded. */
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

/** One after the other. `loaded` belongs to the caller, and keeps what need not be loaded again. */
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
  const goOn = () => {
    loaded[src] = true;
    importScripts(items, loaded, done, container, next + 1, app);
  };
  importScript(src, goOn, container, app, module, require);
}

export function importCss(address: string, target: Document = document): void {
  const link = Object.assign(target.createElement("link"), { rel: "stylesheet", href: `${address}?v=118` });
  target.body.append(link);
}

/** Runs a task when the page has nothing else to do. */
export function ricfbl(task: () => void): void {
  if ("requestIdleCallback" in globalThis) requestIdleCallback(() => task());
  else setTimeout(task, 10);
}
