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
    return await service.runningClient.createRoom({ room_version: "11", ...request });
  } catch (error) {
    if (!(error instanceof MatrixError && error.errcode === "M_UNSUPPORTED_ROOM_VERSION")) throw error;
    return await service.runningClient.createRoom(request);
  }
}

/** The client counts the account as a member from then on, however late the sync confirms it. */
export async function joinRoom(service: MatrixClientService, roomIdOrAlias: string): Promise<Room> {
  const room = await service.runningClient.joinRoom(roomIdOrAlias);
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
  const { store } = service.runningClient;
  const ownMembership = () => service.getRoom(roomId)?.getMember(service.getUserId()!)?.events.member;
  const before = ownMembership();
  await request();
  if (ownMembership() === before || service.getRoom(roomId)?.getMyMembership() === "leave") store.removeRoom(roomId);
}

/** The library's own request would be cancelled with the page, although the user has seen the room vanish. */
export const leaveRoom = (service: MatrixClientService, roomId: string): Promise<void> =>
  removeAfter(service, roomId, () => {
    const path = `/rooms/${encodeURIComponent(roomId)}/leave`;
    return service.runningClient.http.authedRequest(Method.Post, path, undefined, {}, { keepAlive: true });
  });

export const forgetRoom = (service: MatrixClientService, roomId: string): Promise<void> =>
  removeAfter(service, roomId, () => service.runningClient.forget(roomId, false));

export async function sendStateEvent(
  service: MatrixClientService,
  roomId: string,
  type: string,
  content: Content,
  stateKey = "",
): Promise<{ event_id: string }> {
  return await untyped(service.runningClient).sendStateEvent(roomId, type, content, stateKey);
}

/** The event holds the levels of all members: without the mutex, a second change would undo the first. */
export const setPowerLevel = (
  service: MatrixClientService,
  roomId: string,
  userId: string,
  level: number,
): Promise<void> =>
  service.runExclusive(roomId, async () => {
    const levels = await service.runningClient.getStateEvent(roomId, "m.room.power_levels", "");
    const users = { ...levels.users, [userId]: level };
    await sendStateEvent(service, roomId, "m.room.power_levels", { ...levels, users });
  });

export async function invite(service: MatrixClientService, roomId: string, userId: string): Promise<void> {
  await service.runningClient.invite(roomId, userId);
}

export async function kick(
  service: MatrixClientService,
  roomId: string,
  userId: string,
  reason?: string,
): Promise<void> {
  await service.runningClient.kick(roomId, userId, reason);
}

export async function ban(
  service: MatrixClientService,
  roomId: string,
  userId: string,
  reason?: string,
): Promise<void> {
  await service.runningClient.ban(roomId, userId, reason);
}

export async function unban(service: MatrixClientService, roomId: string, userId: string): Promise<void> {
  await service.runningClient.unban(roomId, userId);
}

export async function setRoomTopic(service: MatrixClientService, roomId: string, topic: string): Promise<void> {
  await service.runningClient.setRoomTopic(roomId, topic);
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
