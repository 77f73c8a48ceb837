/** The phone shell's notifications. */
import { registerPlugin } from "@capacitor/core";
import { isNative } from "./platform";

interface PushDataPlugin {
  cancelNotification(options: { roomId: string }): Promise<void>;
}

export const PushData = registerPlugin<PushDataPlugin>("PushData");

/** Takes back the notification of a room whose messages were read. An older shell may not know how. */
export async function cancelRoomNotification(roomId: string): Promise<void> {
  if (!isNative) return;
  await PushData.cancelNotification({ roomId }).catch((error: unknown) =>
    console.warn("[push] cancelNotification failed:", error),
  );
}
