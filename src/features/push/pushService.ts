/**
 * Joins the phone's notices to the application: what a push tells shows at once, a tap opens its room, and the phone learns
 * the names that its notices need. Pushes name no account: they concern the one in use.
 */
import { LocalNotifications } from "@capacitor/local-notifications";
import { PushNotifications } from "@capacitor/push-notifications";
import { until } from "@vueuse/core";
import { useAuthStore } from "#entities/auth/index";
import { useChatStore, type ChatStore } from "#entities/chat/store/index";
import { roomTitle } from "#features/rooms/index";
import { translate } from "#shared/i18n/index";
import { isAndroid, isIOS } from "#shared/native/platform";
import { type NoticePlace, PushData } from "#shared/native/pushData";
import { IOSVoIPPush } from "#shared/native/voipPush";
import { handlePushFromNative } from "./incoming";
import { registerPusher, registerVoipPusher } from "./pusher";

const warn = (what: string) => (error: unknown) => console.warn(`[PushService] ${what}:`, error);

/** The application's root opens the room once an account has it. */
function openRoom({ roomId, eventId }: NoticePlace): void {
  if (roomId) window.dispatchEvent(new CustomEvent("push:openRoom", { detail: { roomId, eventId } }));
}

const textOf = (value: unknown) => (typeof value === "string" ? value : undefined);

let isListening = false;

/** For as long as the page lives, whoever is signed in. */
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
  for (const listener of listeners) listener.catch(warn("an event of the phone is not heard"));
  PushData.getPendingIntent().then(openRoom, warn("Failed to check pending intent"));
}

/** The account's chat is connected: from here on the phone is told what comes for it. */
export async function init(): Promise<void> {
  const chat = useChatStore();
  void until(() => chat.namesReady)
    .toBe(true)
    .then(() => syncNamesToNative(chat));
  document.addEventListener(
    "visibilitychange",
    () => {
      if (document.visibilityState === "hidden") void syncNamesToNative(chat); // notices show from now on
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
  await PushNotifications.register(); // the token comes as an event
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

/** What the phone has last, to spare it what it knows. */
let sentNames = "";

async function syncNamesToNative(chat: ChatStore): Promise<void> {
  if (chat.closeSignal.aborted) return;
  const rooms = Object.fromEntries(
    chat.sortedRooms.map((room) => [room.id, roomTitle(room)]).filter(([, title]) => title),
  );
  await sendNames(rooms, senderNames(chat));
}

/** As the application shows them, not as people have named themselves at the server. */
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

/** Nothing of the account stays in the phone's notices. After the last one no more pushes may come, whatever the server knows. */
export async function leaveAccount(): Promise<void> {
  await Promise.all([
    sendNames({}, {}),
    PushNotifications.removeAllDeliveredNotifications().catch(warn("notices not removed")),
  ]);
  if (!useAuthStore().isAuthenticated) await PushNotifications.unregister().catch(warn("not unregistered"));
}
