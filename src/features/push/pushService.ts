/**
 * Connects push notifications with the application: messages show at once, a tap opens the room, and the phone gets the names
 * that its notifications show. Notifications contain no account, so they apply to the one in use.
 */
import { LocalNotifications } from "@capacitor/local-notifications";
import { PushNotifications } from "@capacitor/push-notifications";
import { until } from "@vueuse/core";
import { useAuthStore } from "#entities/auth/index";
import { useChatStore, type ChatStore } from "#entities/chat/store/index";
import { roomTitle } from "#features/rooms/index";
import { translate } from "#shared/i18n/index";
import { isAndroid, isIOS } from "#shared/native/platform";
import { type NotificationTarget, PushData } from "#shared/native/pushData";
import { IOSVoIPPush } from "#shared/native/voipPush";
import { handlePushFromNative } from "./handlePush";
import { registerPusher, registerVoipPusher } from "./pusher";

const warn = (what: string) => (error: unknown) => console.warn(`[PushService] ${what}:`, error);

/** The root component handles this event, once the account's rooms are loaded. */
function openRoom({ roomId, eventId }: NotificationTarget): void {
  if (roomId) window.dispatchEvent(new CustomEvent("push:openRoom", { detail: { roomId, eventId } }));
}

const textOf = (value: unknown) => (typeof value === "string" ? value : undefined);

let isListening = false;

/** Listens as long as the page exists, independent of the account. */
export function listenToPhone(): void {
  if (isListening) return;
  isListening = true;
  const listeners = [
    PushData.addListener("pushReceived", handlePushFromNative),
    PushData.addListener("pushOpenRoom", openRoom),
    PushNotifications.addListener("registration", ({ value }) => void registerPusher(useChatStore(), value)),
    PushNotifications.addListener("registrationError", warn("Registration error")),
    LocalNotifications.addListener("localNotificationActionPerformed", ({ notification: { extra } }) =>
      openRoom({ roomId: textOf(extra?.room_id) }),
    ),
  ];
  if (isIOS)
    listeners.push(
      PushNotifications.addListener("pushNotificationActionPerformed", ({ notification: { data } }) =>
        openRoom({ roomId: textOf(data?.room_id), eventId: textOf(data?.event_id) }),
      ),
      IOSVoIPPush.addListener("voipTokenReceived", ({ token }) => void registerVoipPusher(useChatStore(), token)),
      IOSVoIPPush.addListener("voipTokenInvalidated", () =>
        console.warn("[PushService] VoIP token invalidated by iOS"),
      ),
    );
  for (const listener of listeners) listener.catch(warn("a listener was not added"));
  PushData.getPendingIntent().then(openRoom, warn("Failed to check pending intent"));
}

/** Registers the phone for notifications once the account's chat is connected. */
export async function init(): Promise<void> {
  const chat = useChatStore();
  void until(() => chat.namesReady)
    .toBe(true)
    .then(() => syncNamesToNative(chat));
  document.addEventListener(
    "visibilitychange",
    () => {
      if (document.visibilityState === "hidden") void syncNamesToNative(chat); // now the phone shows notifications
    },
    { signal: chat.closeSignal },
  );
  await askToNotify().catch(warn("no permission asked for"));
  if (isAndroid) await createChannels().catch(warn("no notification channels"));

  const { available } = await PushData.isFcmAvailable().catch((error: unknown) => {
    warn("isFcmAvailable check failed, assuming FCM disabled")(error);
    return { available: false };
  });
  if (!available) return console.warn("[PushService] Firebase Cloud Messaging is not configured: no registration");
  if (chat.closeSignal.aborted) return;
  await PushNotifications.register(); // the token arrives as an event
  if (!isIOS) return;
  const { token } = await IOSVoIPPush.getToken();
  if (token) await registerVoipPusher(chat, token);
}

async function askToNotify(): Promise<void> {
  let { receive } = await PushNotifications.checkPermissions();
  if (receive !== "granted") ({ receive } = await PushNotifications.requestPermissions());
  if (receive !== "granted") console.warn("[PushService] Push permission not granted");
  await LocalNotifications.requestPermissions();
}

async function createChannels(): Promise<void> {
  await LocalNotifications.createChannel({
    id: "messages",
    name: translate("channel.messages"),
    description: translate("channel.messagesDesc"),
    importance: 4,
    sound: "default",
    vibration: true,
  });
  await LocalNotifications.createChannel({
    id: "calls",
    name: translate("channel.calls"),
    description: translate("channel.callsDesc"),
    importance: 5,
    sound: "ringtone",
    vibration: true,
  });
}

/** The names that were sent last, to avoid sending the same again. */
let sentNames = "";

async function syncNamesToNative(chat: ChatStore): Promise<void> {
  if (chat.closeSignal.aborted) return;
  const rooms = Object.fromEntries(
    chat.sortedRooms.map((room) => [room.id, roomTitle(room)]).filter(([, title]) => title),
  );
  await sendNames(rooms, senderNames(chat));
}

/** The names that the application shows, which may differ from those on the server. */
function senderNames(chat: ChatStore): Record<string, string> {
  const senders: Record<string, string> = {};
  for (const room of chat.service.getRooms())
    for (const { userId } of room.getJoinedMembers()) senders[userId] ??= chat.getDisplayName(userId);
  return senders;
}

async function sendNames(rooms: Record<string, string>, senders: Record<string, string>): Promise<void> {
  const names = JSON.stringify([rooms, senders]);
  if (names === sentNames) return;
  sentNames = names;
  await Promise.all([
    PushData.cacheRoomNames({ rooms }).catch(warn("Failed to sync room names to native")),
    PushData.cacheSenderNames({ senders }).catch(warn("Failed to sync sender names to native")),
  ]);
}

/** Removes the account's notifications and names from the phone. Without any account left, the phone is unregistered. */
export async function leaveAccount(): Promise<void> {
  await Promise.all([
    sendNames({}, {}),
    PushNotifications.removeAllDeliveredNotifications().catch(warn("notifications not removed")),
  ]);
  if (!useAuthStore().isAuthenticated) await PushNotifications.unregister().catch(warn("not unregistered"));
}
