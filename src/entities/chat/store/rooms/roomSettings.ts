/** What an administrator can change about a room: its picture, topic, and who may come in. */
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { resizeAvatarImage } from "#shared/lib/avatarImage";
import { readHistoryVisibility } from "../clientRoom";
import { administrate } from "../members/roomMembers";
import { changeRoom } from "./roomIndex";
import type { ChatState } from "../state";

export const setRoomAvatar = (state: ChatState, roomId: string, image: Blob): Promise<boolean> =>
  administrate("setRoomAvatar", roomId, "m.room.avatar", async () => {
    const client = getMatrixClientService();
    const url = await client.uploadContentMxc(await resizeAvatarImage(image));
    await client.sendStateEvent(roomId, "m.room.avatar", { url });
    const avatar = client.mxcToHttp(url);
    if (avatar) changeRoom(state, roomId, { avatar });
  });

/** A room made private is no longer readable by everybody either. */
export const setRoomPublic = (roomId: string, isPublic: boolean): Promise<boolean> =>
  administrate("setRoomPublic", roomId, "m.room.join_rules", async () => {
    const client = getMatrixClientService();
    await client.sendStateEvent(roomId, "m.room.join_rules", { join_rule: isPublic ? "public" : "invite" });
    const room = client.getRoom(roomId);
    if (!isPublic && room && readHistoryVisibility(room) === "world_readable")
      await client.sendStateEvent(roomId, "m.room.history_visibility", { history_visibility: "shared" });
  });

export const setRoomTopic = (state: ChatState, roomId: string, topic: string): Promise<boolean> =>
  administrate("setRoomTopic", roomId, "m.room.topic", async () => {
    await getMatrixClientService().setRoomTopic(roomId, topic);
    changeRoom(state, roomId, { topic });
  });
