/** Requests that make, change or leave rooms. */
import { type ICreateRoomOpts, MatrixError, Method, type Room } from "matrix-js-sdk";
import type { MatrixClientService } from "./clientService";
import { type Content, untyped } from "./untypedClient";

/**
 * Rooms get version 11: ids of later versions have no server name, and their creators have no power level. A server
 * that doesn't know version 11 yet chooses one itself.
 */
export async function createRoom(service: MatrixClientService, request: ICreateRoomOpts): Promise<{ room_id: string }> {
  try {
    return await service.running.createRoom({ room_version: "11", ...request });
  } catch (error) {
    if (!(error instanceof MatrixError && error.errcode === "M_UNSUPPORTED_ROOM_VERSION")) throw error;
    return await service.running.createRoom(request);
  }
}

/** The client counts the account as a member from then on, however late the sync confirms it. */
export async function joinRoom(service: MatrixClientService, roomIdOrAlias: string): Promise<Room> {
  const room = await service.running.joinRoom(roomIdOrAlias);
  const known = service.getRoom(room.roomId);
  if (known?.getMyMembership() === "invite") known.updateMyMembership("join");
  return room;
}

/**
 * Removes the room from the client once the server has accepted the request, however late the sync confirms it. A new
 * invitation that arrived before the response stays.
 */
async function removeAfter(
  service: MatrixClientService,
  roomId: string,
  request: () => Promise<unknown>,
): Promise<void> {
  const { store } = service.running;
  const ownMembership = () => service.getRoom(roomId)?.getMember(service.getUserId()!)?.events.member;
  const before = ownMembership();
  await request();
  if (ownMembership() === before || service.getRoom(roomId)?.getMyMembership() === "leave") store.removeRoom(roomId);
}

/** The request outlives the page, since the user has seen the room vanish. That of the library does not. */
export const leaveRoom = (service: MatrixClientService, roomId: string): Promise<void> =>
  removeAfter(service, roomId, () => {
    const path = `/rooms/${encodeURIComponent(roomId)}/leave`;
    return service.running.http.authedRequest(Method.Post, path, undefined, {}, { keepAlive: true });
  });

export const forgetRoom = (service: MatrixClientService, roomId: string): Promise<void> =>
  removeAfter(service, roomId, () => service.running.forget(roomId, false));

export async function sendStateEvent(
  service: MatrixClientService,
  roomId: string,
  type: string,
  content: Content,
  stateKey = "",
): Promise<{ event_id: string }> {
  return await untyped(service.running).sendStateEvent(roomId, type, content, stateKey);
}

/** The event holds the levels of all members: without the mutex, a second change would undo the first. */
export const setPowerLevel = (
  service: MatrixClientService,
  roomId: string,
  userId: string,
  level: number,
): Promise<void> =>
  service.runExclusive(roomId, async () => {
    const levels = await service.running.getStateEvent(roomId, "m.room.power_levels", "");
    const users = { ...levels.users, [userId]: level };
    await sendStateEvent(service, roomId, "m.room.power_levels", { ...levels, users });
  });

export async function invite(service: MatrixClientService, roomId: string, userId: string): Promise<void> {
  await service.running.invite(roomId, userId);
}

export async function kick(
  service: MatrixClientService,
  roomId: string,
  userId: string,
  reason?: string,
): Promise<void> {
  await service.running.kick(roomId, userId, reason);
}

export async function ban(
  service: MatrixClientService,
  roomId: string,
  userId: string,
  reason?: string,
): Promise<void> {
  await service.running.ban(roomId, userId, reason);
}

export async function unban(service: MatrixClientService, roomId: string, userId: string): Promise<void> {
  await service.running.unban(roomId, userId);
}

export async function setRoomTopic(service: MatrixClientService, roomId: string, topic: string): Promise<void> {
  await service.running.setRoomTopic(roomId, topic);
}

export async function getRoomIdForAlias({ client }: MatrixClientService, alias: string): Promise<string | null> {
  return (await client?.getRoomIdForAlias(alias).catch(() => null))?.room_id ?? null;
}

export async function deleteAlias({ client }: MatrixClientService, alias: string): Promise<boolean> {
  if (!client) return false;
  return await client.deleteAlias(alias).then(
    () => true,
    () => false,
  );
}
