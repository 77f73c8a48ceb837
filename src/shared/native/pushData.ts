/** The phone shell's notifications. */
import { registerPlugin } from "@capacitor/core";
import { isAndroid, isNative } from "./platform";

interface PushDataPlugin {
  cancelNotification(options: { roomId: string }): Promise<void>;
  /** Shows the system's page for the application's notifications. */
  openNotificationSettings(): Promise<void>;
  getDeviceManufacturer(): Promise<{ manufacturer: string }>;
}

export const PushData = registerPlugin<PushDataPlugin>("PushData");

/** Takes back the notification of a room whose messages were read. An older shell may not know how. */
export async function cancelRoomNotification(roomId: string): Promise<void> {
  if (!isNative) return;
  await PushData.cancelNotification({ roomId }).catch((error: unknown) =>
    console.warn("[push] cancelNotification failed:", error),
  );
}

export async function openNotificationSettings(): Promise<void> {
  await PushData.openNotificationSettings().catch((error: unknown) =>
    console.warn("[notification-settings] openNotificationSettings failed:", error),
  );
}

/** Their phones silence applications in settings of their own. */
const SILENCING_MAKERS = "samsung huawei honor xiaomi redmi poco oppo oneplus vivo realme".split(" ");

export async function silencesNotifications(): Promise<boolean> {
  if (!isAndroid) return false;
  try {
    const { manufacturer } = await PushData.getDeviceManufacturer();
    return SILENCING_MAKERS.includes(manufacturer.trim().toLowerCase());
  } catch (error) {
    console.warn("[notification-settings] vendor detection failed:", error);
    return false;
  }
}
