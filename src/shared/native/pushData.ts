/** The phone shell's notices of messages and calls, also while the application does not run. */
import { type PluginListenerHandle, registerPlugin } from "@capacitor/core";
import { isAndroid, isNative } from "./platform";

/** What a phone is told of an event. Any of it may be missing. */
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

/** The room and the event of a notice. */
export interface NoticePlace {
  roomId?: string;
  eventId?: string;
}

/**
 * Notices are built by the shell. On Android they are "private": on a locked phone its owner's settings decide whether their
 * text shows.
 */
interface PushDataPlugin {
  /** Names by room id, for notices to come. They take the place of those given before. */
  cacheRoomNames(options: { rooms: Record<string, string> }): Promise<void>;
  /** The same for people, by Matrix user id. */
  cacheSenderNames(options: { senders: Record<string, string> }): Promise<void>;
  /** Gives the notice of an event another text. */
  replaceNotificationContent(options: { roomId: string; eventId: string; title: string; body: string }): Promise<void>;
  cancelNotification(options: { roomId: string }): Promise<void>;
  /** The notice whose tap has started the application. */
  getPendingIntent(): Promise<NoticePlace>;
  /** Whether the shell was built with the phone maker's push service. */
  isFcmAvailable(): Promise<{ available: boolean }>;
  /** Shows the system's page for the application's notifications. */
  openNotificationSettings(): Promise<void>;
  getDeviceManufacturer(): Promise<{ manufacturer: string }>;
  addListener(event: "pushReceived", listener: (payload: PushPayload) => void): Promise<PluginListenerHandle>;
  /** A notice was tapped while the application ran. */
  addListener(event: "pushOpenRoom", listener: (place: NoticePlace) => void): Promise<PluginListenerHandle>;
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
