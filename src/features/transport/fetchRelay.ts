/** Forwards messages between the service worker and the desktop shell, which can't communicate directly. */
import { getFetchBridge } from "#shared/native/fetchBridge";
import { openChannel } from "./worker/broadcaster";
import { EXTENDED_FETCH } from "./worker/messages";

const RESPONSE_EVENTS = ["InitialData", "Data", "End", "Error"];

export function startFetchRelay(): void {
  const channel = openChannel(EXTENDED_FETCH);
  /** For each request, a function that stops listening for responses. */
  const running = new Map<string, () => void>();

  function end(id: string): void {
    running.get(id)?.();
    running.delete(id);
  }

  function relay(id: string, request: unknown): void {
    const bridge = getFetchBridge();
    const subscriptions = RESPONSE_EVENTS.map((name) =>
      bridge.on(`FetchBridge:${id}:${name}`, (data) => {
        channel.postMessage({ name, id, ...(name !== "End" && { data }) });
        if (name === "End" || name === "Error") end(id);
      }),
    );
    running.set(id, () => subscriptions.forEach((unsubscribe) => unsubscribe?.()));
    bridge.send("FetchBridge:Request", id, request);
  }

  channel.onmessage = ({ data: { name, id, data } }: MessageEvent<{ name: string; id: string; data?: unknown }>) => {
    if (name === "Request") {
      try {
        relay(id, data);
      } catch (error) {
        end(id);
        channel.postMessage({ name: "Error", id, data: error });
      }
    } else if (name === "Abort" && running.has(id)) {
      end(id);
      getFetchBridge().send(`FetchBridge:${id}:Abort`);
    }
  };
}
