/**
 * Fakes the phone and desktop shells around the built page, including their native plugins. The fake is installed before the
 * page's scripts run: `openPage("", { prepare: phoneShell({ Tor: { startDaemon: { proxyPort: 1234 } } }) })`.
 */
import type { Page } from "playwright";

/**
 * The results of plugin methods, by plugin and method. `{ error: "text" }` makes a method fail, and `{ pending: true }` lets it
 * wait until the result is changed. Methods that aren't listed don't exist, as in an older shell.
 */
type Answers = Record<string, Record<string, unknown>>;

declare global {
  /** The fake shell, in the page. Each load of the page resets it. */
  var shell: {
    /** All calls so far. */
    calls: { plugin: string; name: string; options?: unknown }[];
    /** Can be changed for the next calls. */
    answers: Answers;
    countListeners(plugin: string, event: string): number;
    emit(plugin: string, event: string, data?: unknown): void;
  };
}

/** Methods that return nothing. `names` is separated by spaces. */
export const voidMethods = (names: string) => Object.fromEntries(names.split(" ").map((name) => [name, null]));

const phoneAnswers: Answers = {
  App: { getInfo: { version: "1.0.0", build: "1" }, getLaunchUrl: {}, minimizeApp: {} },
  StatusBar: { setStyle: {}, setBackgroundColor: {}, setOverlaysWebView: {} },
};

/** `App: undefined` removes the plugin `App`. */
export const phoneShell =
  (answers: Partial<Answers> = {}, platform: "android" | "ios" = "android") =>
  (page: Page) =>
    page.addInitScript(installShell, { platform, answers: { ...phoneAnswers, ...(answers as Answers) } });

/**
 * `answers` are the results of the desktop bridge's functions. Its events always exist: `shell.emit("desktop", "onTorStatus",
 * { ... })`. With `torPort`, the shell sends the page's requests through the Tor proxy on that port.
 */
export const desktopShell =
  (answers: Record<string, unknown> = {}, torPort?: number) =>
  async (page: Page): Promise<void> => {
    await page.addInitScript(installShell, { platform: "desktop", answers: { desktop: answers } });
    if (!torPort) return;
    await page.exposeFunction("fetchOutside", (request: ShellRequest) => fetchOutside(torPort, request));
    await page.addInitScript(installFetchBridge);
  };

/** A request that the page passes to the shell. The body is in Base64. */
interface ShellRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  body?: string;
}
type Fetched = Awaited<ReturnType<typeof fetchOutside>>;

async function fetchOutside(torPort: number, { url, method, headers, body }: ShellRequest) {
  const bytes = body === undefined ? undefined : Buffer.from(body, "base64");
  const address = `http://127.0.0.1:${torPort}/${encodeURIComponent(url)}`;
  const response = await fetch(address, { method, headers, body: bytes });
  return {
    status: response.status,
    headers: { ...Object.fromEntries(response.headers), "#merelin-proxy-transport": "tor" },
    body: Buffer.from(await response.arrayBuffer()).toString("base64"),
  };
}

/** The part of the shell's fetch bridge that runs in the page. It sends the headers first, then the body in pieces. */
function installFetchBridge(): void {
  const listeners = new Map<string, (data?: unknown) => void>();
  const outside = globalThis as unknown as { fetchOutside(request: ShellRequest): Promise<Fetched> };

  async function answer(
    id: string,
    { body, ...request }: Omit<ShellRequest, "body"> & { body?: ArrayBuffer },
  ): Promise<void> {
    const emit = (name: string, data?: unknown) => listeners.get(`FetchBridge:${id}:${name}`)?.(data);
    const text = body && [...new Uint8Array(body)].map((byte) => String.fromCharCode(byte)).join("");
    try {
      const fetched = await outside.fetchOutside({ ...request, ...(text && { body: btoa(text) }) });
      emit("InitialData", { status: fetched.status, headers: fetched.headers });
      const bytes = Uint8Array.from(atob(fetched.body), (character) => character.charCodeAt(0));
      for (let at = 0; at < bytes.length; at += 1000) emit("Data", bytes.slice(at, at + 1000));
      emit("End");
    } catch (error) {
      emit("Error", error);
    }
  }

  Object.assign(globalThis, {
    fetchBridge: {
      send: (channel: string, id: string, request: Omit<ShellRequest, "body">) => {
        if (channel === "FetchBridge:Request") void answer(id, request);
      },
      on: (channel: string, listener: (data?: unknown) => void) => {
        listeners.set(channel, listener);
        return () => void listeners.delete(channel);
      },
      invoke: async () => true,
    },
  });
}

function installShell({ platform, answers }: { platform: string; answers: Answers }): void {
  const listeners = new Map<string, { plugin: string; event: string; callback: (data: unknown) => void }>();
  let lastId = 0;
  function listen(plugin: string, event: string, callback: (data: unknown) => void): string {
    const id = `${++lastId}`;
    listeners.set(id, { plugin, event, callback });
    return id;
  }
  const listenersTo = (plugin: string, event: string) =>
    [...listeners.values()].filter((one) => one.plugin === plugin && one.event === event);

  async function call(plugin: string, name: string, options?: unknown) {
    shell.calls.push({ plugin, name, options });
    const answer = () => answers[plugin][name] as { error?: string; pending?: boolean } | null;
    while (answer()?.pending) await new Promise((resolve) => setTimeout(resolve, 50));
    const { error, ...rest } = answer() ?? {};
    if (error && !Object.keys(rest).length) throw new Error(error);
    return answer();
  }

  globalThis.shell = {
    calls: [],
    answers,
    countListeners: (plugin, event) => listenersTo(plugin, event).length,
    emit: (plugin, event, data) => listenersTo(plugin, event).forEach(({ callback }) => callback(data)),
  };

  if (platform === "desktop") {
    const subscriptions = ["onDeepLink", "onMaximized", "onUnmaximized", "onTorStatus", "onUpdateStatus"];
    const subscribe = (event: string) => (callback: (data: unknown) => void) => {
      const id = listen("desktop", event, callback);
      return () => void listeners.delete(id);
    };
    const desktop = {
      isDesktop: true,
      platform: "linux",
      ...Object.fromEntries(subscriptions.map((name) => [name, subscribe(name)])),
      ...Object.fromEntries(
        Object.keys(answers.desktop).map((name) => [name, (options?: unknown) => call("desktop", name, options)]),
      ),
    };
    Object.assign(globalThis, { desktopShell: desktop });
    return;
  }

  const bridge = { postMessage() {} };
  const method = (name: string) => ({ name, rtype: name === "addListener" ? "callback" : "promise" });
  Object.assign(globalThis, {
    ...(platform === "android" ? { androidBridge: bridge } : { webkit: { messageHandlers: { bridge } } }),
    Capacitor: {
      PluginHeaders: Object.entries(answers).map(([name, methods]) => ({
        name,
        methods: [...Object.keys(methods), "addListener", "removeListener", "removeAllListeners"].map(method),
      })),
      async nativePromise(plugin: string, name: string, options?: { callbackId: string }) {
        if (name === "removeListener") listeners.delete(options!.callbackId);
        else if (name === "removeAllListeners") {
          for (const [id, listener] of listeners) if (listener.plugin === plugin) listeners.delete(id);
        } else return call(plugin, name, options);
      },
      nativeCallback: async (
        plugin: string,
        _name: string,
        { eventName }: { eventName: string },
        callback: (data: unknown) => void,
      ) => listen(plugin, eventName, callback),
    },
  });
}
