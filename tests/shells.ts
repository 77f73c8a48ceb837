/**
 * The phone and desktop shells, laid under the built page before its scripts run; `@capacitor/core` and our own code take
 * them for real ones: `openPage("", { prepare: phoneShell({ Tor: { startDaemon: { proxyPort: 1234 } } }) })`.
 */
import type { Page } from "playwright";

/**
 * What each method of a plugin answers. `{ error: "text" }` makes it fail, `{ pending: true }` leaves it without an answer; null answers nothing.
 * What isn't named is not there, as in an older shell.
 */
type Answers = Record<string, Record<string, unknown>>;

declare global {
  /** In the page; starts anew with each load of it. */
  var shell: {
    /** All calls so far. */
    calls: { plugin: string; name: string; options?: unknown }[];
    /** May be changed: the next calls get the new answers. */
    answers: Answers;
    /** Number of listeners to an event. */
    listening(plugin: string, event: string): number;
    emit(plugin: string, event: string, data?: unknown): void;
  };
}

const phoneAnswers: Answers = {
  App: { getInfo: { version: "1.0.0", build: "1" }, getLaunchUrl: {}, minimizeApp: {} },
  StatusBar: { setStyle: {}, setBackgroundColor: {}, setOverlaysWebView: {} },
};

export const phoneShell =
  (answers: Answers = {}, platform: "android" | "ios" = "android") =>
  (page: Page) =>
    page.addInitScript(layShell, { platform, answers: { ...phoneAnswers, ...answers } });

/**
 * The members of the bridge that answer; those that subscribe are all there: `shell.emit("desktop", "onTorStatus", { ... })`.
 */
export const desktopShell =
  (answers: Record<string, unknown> = {}) =>
  (page: Page) =>
    page.addInitScript(layShell, { platform: "desktop", answers: { desktop: answers } });

function layShell({ platform, answers }: { platform: string; answers: Answers }): void {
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
    const answer = answers[plugin][name] as { error?: string; pending?: boolean } | undefined;
    if (answer?.error && Object.keys(answer).length === 1) throw new Error(answer.error);
    return answer?.pending ? new Promise(() => {}) : answer;
  }

  globalThis.shell = {
    calls: [],
    answers,
    listening: (plugin, event) => listenersTo(plugin, event).length,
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
