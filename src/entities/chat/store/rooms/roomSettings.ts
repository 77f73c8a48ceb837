/** Changes that administrators can make to a room: its picture, its topic, and whether it is public. */
import { resizeAvatarImage } from "#shared/lib/media/avatarImage";
import { readHistoryVisibility } from "../clientRoom";
import { changeAsAdministrator } from "../members/roomMembers";
import { changeRoom } from "./writeRooms";
import type { ChatState } from "../state";

export const setRoomAvatar = (state: ChatState, roomId: string, image: Blob): Promise<boolean> =>
  changeAsAdministrator(state, "setRoomAvatar", roomId, "m.room.avatar", async () => {
    const { service } = state;
    const url = await service.uploadContentMxc(await resizeAvatarImage(image));
    await service.sendStateEvent(roomId, "m.room.avatar", { url });
    const avatar = service.mxcToHttp(url);
    if (avatar) changeRoom(state, roomId, { avatar });
  });

/** In a room that is made private, only members can read the history. */
export const setRoomPublic = (state: ChatState, roomId: string, isPublic: boolean): Promise<boolean> =>
  changeAsAdministrator(state, "setRoomPublic", roomId, "m.room.join_rules", async () => {
    const { service } = state;
    await service.sendStateEvent(roomId, "m.room.join_rules", { join_rule: isPublic ? "public" : "invite" });
    // making a room public includes the consent to unencrypted messages
    await state.chatDbKitRef.value?.rooms.updateRoom(roomId, { isOpen: isPublic || undefined });
    const room = service.getRoom(roomId);
    if (!isPublic && room && readHistoryVisibility(room) === "world_readable")
      await service.sendStateEvent(roomId, "m.room.history_visibility", { history_visibility: "shared" });
  });

export const setRoomTopic = (state: ChatState, roomId: string, topic: string): Promise<boolean> =>
  changeAsAdministrator(state, "setRoomTopic", roomId, "m.room.topic", async () => {
    await state.service.setRoomTopic(roomId, topic);
    changeRoom(state, roomId, { topic });
  });
