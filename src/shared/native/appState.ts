/**
 * Tells when the phone's application comes to the front, and when it leaves it. Older shells don't. The returned function
 * ends that.
 */
export function onAppState(listener: (isActive: boolean) => void): () => void {
  const listening = import("@capacitor/app").then(({ App }) =>
    App.addListener("appStateChange", ({ isActive }) => listener(isActive)),
  );
  listening.catch((error: unknown) => console.warn("[app] No news of the application's state:", error));
  return () => void listening.then((handle) => handle.remove()).catch(() => {});
}
