import "#shared/lib/loading/polyfills";
import {
  ClientEvent,
  createClient,
  RoomEvent,
  type IStartClientOpts,
  type MatrixClient,
  type MatrixEvent,
} from "matrix-js-sdk";
import { vi } from "vitest";

// the client library logs every request
for (const method of ["debug", "info", "log", "warn", "error"] as const)
  vi.spyOn(console, method).mockImplementation(() => {});

let count = 0;
const run = Date.now().toString(36);

/** Registers a new user, and returns a signed-in client that doesn't sync yet. */
export async function newPerson(baseUrl: string, name: string) {
  const username = `${name}-${run}-${count++}`;
  const guest = createClient({ baseUrl });
  await guest.registerRequest({ username, password: "pass", auth: { type: "m.login.dummy" } });
  return signIn(baseUrl, username);
}

export async function signIn(baseUrl: string, username: string, device_id?: string) {
  const identifier = { type: "m.id.user", user: username };
  const answer = await createClient({ baseUrl }).loginRequest({
    type: "m.login.password",
    identifier,
    password: "pass",
    device_id,
  });
  return createClient({
    baseUrl,
    userId: answer.user_id,
    accessToken: answer.access_token,
    deviceId: answer.device_id,
    timelineSupport: true,
  });
}

/** Starts the sync. Texts of messages that arrive from then on are added to the returned list. */
export async function startSync(client: MatrixClient, options: IStartClientOpts = {}) {
  const bodies: string[] = [];
  client.on(RoomEvent.Timeline, (event: MatrixEvent, _room, toStart) => {
    if (!toStart && event.getType() === "m.room.message") bodies.push(event.getContent().body);
  });
  const ready = new Promise<void>((resolve) =>
    client.on(ClientEvent.Sync, (state) => state === "PREPARED" && resolve()),
  );
  await client.startClient({ disablePresence: true, initialSyncLimit: 4, pollTimeout: 20_000, ...options });
  await ready;
  return bodies;
}

/** Sends a message without the client library's queue, as the messenger does. */
export async function say(client: MatrixClient, roomId: string, body: string, txnId = client.makeTxnId()) {
  const path = `/rooms/${encodeURIComponent(roomId)}/send/m.room.message/${txnId}`;
  const content = { msgtype: "m.text", body };
  return (await client.http.authedRequest<{ event_id: string }>("PUT" as never, path, undefined, content)).event_id;
}

/** The address of a file, for requests with an access token. */
export const addressOf = (client: MatrixClient, mxc: string) =>
  client.mxcUrlToHttp(mxc, undefined, undefined, undefined, false, true, true)!;

export const readFile = async (client: MatrixClient, mxc: string) =>
  (await fetch(addressOf(client, mxc), { headers: { authorization: `Bearer ${client.getAccessToken()}` } })).blob();
