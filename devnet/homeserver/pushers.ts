/**
 * Push notifications. A phone registers a pusher with the address of a push gateway. This server has a gateway of its own, which
 * stores the notifications until a test fetches them, in place of the phone maker's push service.
 */
import { badRequest } from "./errors.ts";
import { stateEvent, type Content, type Room, type RoomEvent } from "./room.ts";
import { openRoute, requiredText, route, type Call } from "./routing.ts";
import type { User, Store } from "./store.ts";

export interface Pusher {
  /** The pusher is removed when this device signs out. */
  deviceId: string;
  record: Content;
}

/** The payload of a push notification for a phone. All values are strings. */
export type PushPayload = Record<string, string>;

export interface Push {
  pushkey: unknown;
  payload: PushPayload;
}

const GATEWAY = "/_matrix/push/v1/notify";

function setPusher({ body, store, session }: Call) {
  const { append, ...pusher } = body;
  const same = ({ record }: Pusher) => record.app_id === body.app_id && record.pushkey === body.pushkey;
  for (const name of ["app_id", "pushkey"]) requiredText(body, name);
  if (body.kind !== null) {
    const needed = ["kind", "app_display_name", "device_display_name", "lang", "data"];
    const missing = needed.filter((name) => body[name] === undefined);
    if (missing.length) throw badRequest("M_MISSING_PARAM", `Missing params: ['${missing.join("', '")}']`);
    const url = String((body.data as Content).url);
    if (body.kind === "http" && !(/^https?:\/\/[^/]+\//.test(url) && new URL(url).pathname === GATEWAY))
      throw badRequest("M_MISSING_PARAM", `Config Error: 'url' must have a path of '${GATEWAY}'`);
  }
  const user = store.users.get(session.userId)!;
  // a push key belongs to the account that set it last, unless the request has `append`
  const holders = append || body.kind === null ? [user] : store.users.values();
  for (const holder of holders) holder.pushers = holder.pushers.filter((other) => !same(other));
  if (body.kind !== null) user.pushers.push({ deviceId: session.deviceId, record: { profile_tag: "", ...pusher } });
  return {};
}

/** Removes the pushers of one device, or all of the account. */
export function dropPushers(store: Store, userId: string, deviceId?: string) {
  const user = store.users.get(userId)!;
  user.pushers = user.pushers.filter((pusher) => deviceId && pusher.deviceId !== deviceId);
}

export function notifyPushers(user: User, room: Room, event: RoomEvent) {
  const { event_id, room_id, type, sender, content } = event;
  for (const { record } of user.pushers) {
    const { app_id, pushkey, data } = record;
    const { url } = data as { url: string };
    if (!/^https?:\/\/(127\.0\.0\.1|localhost)[:/]/.test(url)) continue; // send nothing outside this machine
    const notification = {
      event_id,
      room_id,
      type,
      sender,
      content,
      sender_display_name: stateEvent(room, "m.room.member", sender)?.content.displayname,
      devices: [{ app_id, pushkey, data: {} }],
    };
    fetch(url, { method: "POST", body: JSON.stringify({ notification }) }).catch(() => {}); // the gateway has been stopped
  }
}

function takeNotification({ store, body }: Call) {
  const { content, devices, type, ...rest } = body.notification as Content & { content: Content; devices: Content[] };
  const fields = { ...rest, msg_type: type, call_id: content.call_id, content_msgtype: content.msgtype };
  const texts = Object.entries(fields).filter((field): field is [string, string] => typeof field[1] === "string");
  for (const { pushkey } of devices) store.pushes.push({ pushkey, payload: Object.fromEntries(texts) });
  return { rejected: [] };
}

export function takePushes(store: Store, pushkey: string): PushPayload[] {
  const taken = store.pushes.filter((push) => push.pushkey === pushkey);
  store.pushes = store.pushes.filter((push) => push.pushkey !== pushkey);
  return taken.map(({ payload }) => payload);
}

export const pushRoutes = [
  route("POST", "/pushers/set", setPusher),
  route("GET", "/pushers", ({ store, session }) => ({
    pushers: store.users.get(session.userId)!.pushers.map(({ record }) => record),
  })),
  openRoute("POST", GATEWAY, takeNotification),
];
