import { RoomStateEvent, type RoomState } from "matrix-js-sdk";
import { ref, watch } from "vue";
import { useAuthStore } from "#entities/auth/index";
import { getMatrixClientService } from "#entities/chat/matrix/index";

function mayWriteIn(roomId: string): boolean {
  const service = getMatrixClientService();
  const room = service.getRoom(roomId);
  const userId = service.getUserId();
  const self = userId ? room?.getMember(userId) : undefined;
  if (!room || !self) return true; // nothing is known yet
  return self.membership === "join" && room.currentState.maySendEvent("m.room.message", self.userId);
}

/** Whether the user may write in the room: muted members may not, nor those who have left. */
export function useWritePermission(roomId: () => string) {
  const auth = useAuthStore();
  const mayWrite = ref(true);
  watch(
    [roomId, () => auth.matrixReady],
    ([id], _before, onCleanup) => {
      const { client } = getMatrixClientService();
      const look = () => (mayWrite.value = mayWriteIn(id));
      const onRoomState = (state: RoomState) => state.roomId === id && look();
      look();
      client?.on(RoomStateEvent.Update, onRoomState);
      onCleanup(() => client?.off(RoomStateEvent.Update, onRoomState));
    },
    { immediate: true },
  );
  return mayWrite;
}
