/**
 * Messages, reactions and polls. Content is sent as it is: the caller encrypts it. A repeated call with the same
 * transaction id returns the event id of the first one, and the room gets no second event.
 */
import { type MatrixClient, Method } from "matrix-js-sdk";
import type { MatrixClientService } from "./clientService";
import { sendRoomEvent } from "./sendEvent";
import type { Content } from "./untypedClient";

const sendAs =
  (type: string) =>
  async (service: MatrixClientService, roomId: string, content: Content, transactionId?: string): Promise<string> =>
    await sendRoomEvent(service.runningClient, roomId, type, content, transactionId);

/** Sends any "m.room.message" event: also files, edits, and texts that are not encrypted. */
export const sendEncryptedText = sendAs("m.room.message");
export const sendPollStart = sendAs("org.matrix.msc3381.poll.start");
export const sendPollResponse = sendAs("org.matrix.msc3381.poll.response");
export const sendPollEnd = sendAs("org.matrix.msc3381.poll.end");

const sendReactionEvent = sendAs("m.reaction");

export async function sendReaction(
  service: MatrixClientService,
  roomId: string,
  eventId: string,
  key: string,
  transactionId?: string,
): Promise<string> {
  const content = { "m.relates_to": { rel_type: "m.annotation", event_id: eventId, key } };
  return await sendReactionEvent(service, roomId, content, transactionId);
}

export async function redactEvent(
  service: MatrixClientService,
  roomId: string,
  eventId: string,
  reason?: string,
): Promise<{ event_id: string }> {
  const transactionId = `m${Date.now()}.${Math.floor(Math.random() * 100)}`;
  const path = `/rooms/${[roomId, "redact", eventId, transactionId].map(encodeURIComponent).join("/")}`;
  return await service.runningClient.http.authedRequest(Method.Put, path, undefined, reason ? { reason } : {});
}

/** The library's own request to end the notice would be cancelled when the page is closed. */
export async function sendTyping(client: MatrixClient, roomId: string, typing: boolean): Promise<void> {
  const path = `/rooms/${[roomId, "typing", client.getUserId() ?? ""].map(encodeURIComponent).join("/")}`;
  const content = typing ? { typing, timeout: 20_000 } : { typing };
  try {
    await client.http.authedRequest(Method.Put, path, undefined, content, { keepAlive: !typing });
  } catch (error) {
    console.warn("[matrix-client] setTyping error:", error);
  }
}
