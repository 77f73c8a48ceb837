/** Plays a sound and shows a desktop notification for a new message while the window is in the background. */
import { areNotificationsWanted, hasNotificationPermission } from "#entities/chat/notificationSetting";
import { getDesktopBridge } from "#shared/native/desktop";
import { cancelRoomNotification } from "#shared/native/pushData";

const MIN_SOUND_INTERVAL_MS = 1500;

export interface NewMessageNotification {
  roomId: string;
  body: string;
  title?: string;
  /** Used when there is no title. */
  fallbackTitle: string;
  /** The id of the message. */
  eventId?: string;
  /** For an incoming call. Its notification stays when messages are read: `notifyIncomingCall` closes it. */
  isCall?: boolean;
}

let openRoom: ((roomId: string) => void) | undefined;

/** Sets what a click on a notification does. Returns a function that removes the handler, unless it was replaced since. */
export function setNotificationClickHandler(handler?: (roomId: string) => void): () => void {
  openRoom = handler;
  return () => {
    if (openRoom === handler) openRoom = undefined;
  };
}

/** By room id: a room has one notification at a time. Those of calls are not included. */
const notifications = new Map<string, Notification>();

/** Called when the messages of the room were read, here or on another device. */
export function closeNotification(roomId: string): void {
  notifications.get(roomId)?.close();
  notifications.delete(roomId);
  void cancelRoomNotification(roomId);
}

/** Closes the notification of a message that was deleted. */
export function closeNotificationOfDeleted(roomId: string, eventId: string): void {
  if (notifications.get(roomId)?.data === eventId) closeNotification(roomId);
}

/** Returns the notification if one is shown. */
export function notifyNewMessage({
  roomId,
  body,
  title,
  fallbackTitle,
  eventId,
  isCall,
}: NewMessageNotification): Notification | undefined {
  if (typeof document === "undefined" || !areNotificationsWanted()) return undefined;
  if (document.visibilityState === "visible" && document.hasFocus()) return undefined;
  try {
    beep();
  } catch {
    // the notification is shown without a sound
  }
  try {
    if (!hasNotificationPermission()) return undefined;
    const notification = new Notification(title || fallbackTitle, { body, tag: roomId, silent: true, data: eventId });
    // on the screen, the new notification replaces the room's previous one
    if (isCall) notifications.delete(roomId);
    else notifications.set(roomId, notification);
    notification.addEventListener("click", () => {
      notification.close();
      window.focus();
      getDesktopBridge()?.showWindow?.();
      openRoom?.(roomId);
    });
    return notification;
  } catch {
    return undefined; // some browsers have no notifications, others allow them only from a service worker
  }
}

let audio: AudioContext | undefined;
let lastBeepAt = -Infinity;

function beep(): void {
  if (Date.now() - lastBeepAt < MIN_SOUND_INTERVAL_MS) return;
  audio ??= new AudioContext();
  lastBeepAt = Date.now();
  if (audio.state === "suspended") audio.resume().catch(() => {});
  const tone = audio.createOscillator();
  const volume = audio.createGain();
  const start = audio.currentTime;
  tone.frequency.value = 880;
  volume.gain.setValueAtTime(0.04, start);
  volume.gain.exponentialRampToValueAtTime(0.0001, start + 0.18);
  tone.connect(volume).connect(audio.destination);
  tone.start(start);
  tone.stop(start + 0.2);
}
