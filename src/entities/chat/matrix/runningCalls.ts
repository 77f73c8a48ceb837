import type { MatrixClient } from "matrix-js-sdk";
import type { MatrixCall } from "matrix-js-sdk/lib/webrtc/call";
import type { MediaHandler } from "matrix-js-sdk/lib/webrtc/mediaHandler";

/** Private in the library's types. */
interface Internals {
  client: MatrixClient;
  mediaHandler: MediaHandler;
  getMediaStreamPromise?: Promise<MediaStream>;
}
const internalsOf = (object: MatrixClient | MatrixCall | MediaHandler) => object as unknown as Internals;

/** After a failover or a new sign-in, the new client sends and receives the events of running calls. */
export function handOverCalls(former: MatrixClient, client: MatrixClient): void {
  const running = [...(former.callEventHandler?.calls.values() ?? [])].filter((call) => !call.callHasEnded());
  if (!running.length) return;
  const handler = former.getMediaHandler();
  internalsOf(handler).client = client;
  internalsOf(client).mediaHandler = handler;
  for (const call of running) {
    internalsOf(call).client = client;
    client.callEventHandler?.calls.set(call.callId, call);
  }
}

/**
 * The library keeps the promise of a failed request for the microphone or camera, and would fail every later call with
 * it.
 */
export function allowRetryOfCaptures(client: MatrixClient): void {
  const handler = client.getMediaHandler();
  const capture = handler.getUserMediaStream.bind(handler);
  handler.getUserMediaStream = async (...constraints) => {
    try {
      return await capture(...constraints);
    } catch (error) {
      internalsOf(handler).getMediaStreamPromise = undefined;
      throw error;
    }
  };
}
