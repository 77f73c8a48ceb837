/** Calls outlive the client that began them, and their library's media handler has to be helped along. */
import type { MatrixClient } from "matrix-js-sdk";
import type { MatrixCall } from "matrix-js-sdk/lib/webrtc/call";
import type { MediaHandler } from "matrix-js-sdk/lib/webrtc/mediaHandler";

/** Private in the library's types. */
interface Inside {
  client: MatrixClient;
  mediaHandler: MediaHandler;
  getMediaStreamPromise?: Promise<MediaStream>;
}
const inside = (object: MatrixClient | MatrixCall | MediaHandler) => object as unknown as Inside;

/** The connection has moved to another server, or signed in again: the new client hears and speaks for running calls. */
export function handOverCalls(former: MatrixClient, client: MatrixClient): void {
  const running = [...(former.callEventHandler?.calls.values() ?? [])].filter((call) => !call.callHasEnded());
  if (!running.length) return;
  const handler = former.getMediaHandler();
  inside(handler).client = client;
  inside(client).mediaHandler = handler;
  for (const call of running) {
    inside(call).client = client;
    client.callEventHandler?.calls.set(call.callId, call);
  }
}

/** The library would answer every later request for a microphone with the first refusal. */
export function forgetFailedCaptures(client: MatrixClient): void {
  const handler = client.getMediaHandler();
  const capture = handler.getUserMediaStream.bind(handler);
  handler.getUserMediaStream = async (...wanted) => {
    try {
      return await capture(...wanted);
    } catch (error) {
      inside(handler).getMediaStreamPromise = undefined;
      throw error;
    }
  };
}
