/** Calls the listener when the phone's application moves to the foreground or background. Returns a function that unsubscribes. */
export function onAppState(listener: (isActive: boolean) => void): () => void {
  const listening = import("@capacitor/app").then(({ App }) =>
    App.addListener("appStateChange", ({ isActive }) => listener(isActive)),
  );
  listening.catch((error: unknown) => console.warn("[app] The shell does not report the application's state:", error));
  return () => void listening.then((handle) => handle.remove()).catch(() => {});
}
