/** The phone shell's plugin for notifications of messages and calls, also while the application does not run. */
import { type PluginListenerHandle, registerPlugin } from "@capacitor/core";
import { isAndroid, isNative } from "./platform";

/** The fields of a push message about an event. Any of them may be missing. */
export interface PushPayload {
  room_id?: string;
  event_id?: string;
  /** The event's type. */
  msg_type?: string;
  call_id?: string;
  /** Matrix user id. */
  sender?: string;
  content_msgtype?: string;
}

/** The room and the event of a notification. */
export interface NotificationTarget {
  roomId?: string;
  eventId?: string;
}

/** The shell builds the notifications. On Android they are "private": the phone's settings decide whether a locked screen shows the text. */
interface PushDataPlugin {
  /** Names by room id for later notifications. Replaces the previous names. */
  cacheRoomNames(options: { rooms: Record<string, string> }): Promise<void>;
  /** Names of people by Matrix user id. Replaces the previous names. */
  cacheSenderNames(options: { senders: Record<string, string> }): Promise<void>;
  /** Replaces the text of an event's notification. */
  replaceNotificationContent(options: { roomId: string; eventId: string; title: string; body: string }): Promise<void>;
  cancelNotification(options: { roomId: string }): Promise<void>;
  /** The notification whose tap has started the application. */
  getPendingIntent(): Promise<NotificationTarget>;
  /** Whether the shell was built with Firebase Cloud Messaging. */
  isFcmAvailable(): Promise<{ available: boolean }>;
  /** Opens the system settings for the application's notifications. */
  openNotificationSettings(): Promise<void>;
  getDeviceManufacturer(): Promise<{ manufacturer: string }>;
  addListener(event: "pushReceived", listener: (payload: PushPayload) => void): Promise<PluginListenerHandle>;
  /** A notification was tapped while the application was running. */
  addListener(event: "pushOpenRoom", listener: (target: NotificationTarget) => void): Promise<PluginListenerHandle>;
}

export const PushData = registerPlugin<PushDataPlugin>("PushData");

/** Closes the notification of a room whose messages were read. Older shells can't do that. */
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

/** Phones of these manufacturers have additional settings that silence applications. */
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
