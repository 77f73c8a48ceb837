/** A sound and a desktop notice for a new message while the window is in the background. */
import { areNotificationsOn, areNotificationsWanted } from "#entities/chat/notificationSetting";
import { getDesktopBridge } from "#shared/native/desktop";
import { cancelRoomNotification } from "#shared/native/pushData";

const SOUND_PAUSE_MS = 1500;

export interface NewMessageNotification {
  roomId: string;
  body: string;
  title?: string;
  /** Used when there is no title. */
  fallbackTitle: string;
  /** The message that it tells of. */
  eventId?: string;
}

let openRoom: ((roomId: string) => void) | undefined;

/** Says what a click on a notice does with its room. The returned function takes it back, unless another came since. */
export function setNotificationClickHandler(handler?: (roomId: string) => void): () => void {
  openRoom = handler;
  return () => {
    if (openRoom === handler) openRoom = undefined;
  };
}

/** The last one of each room. */
const notices = new Map<string, Notification>();

/** The room's messages were read, here or on another device. */
export function closeNotification(roomId: string): void {
  notices.get(roomId)?.close();
  notices.delete(roomId);
  void cancelRoomNotification(roomId);
}

/** The message was deleted: its words may not stay on the screen. */
export function closeNotificationOfDeleted(roomId: string, eventId: string): void {
  if (notices.get(roomId)?.data === eventId) closeNotification(roomId);
}

/** The notice, where one is shown. */
export function notifyNewMessage({
  roomId,
  body,
  title,
  fallbackTitle,
  eventId,
}: NewMessageNotification): Notification | undefined {
  if (typeof document === "undefined" || !areNotificationsWanted()) return undefined;
  if (document.visibilityState === "visible" && document.hasFocus()) return undefined;
  try {
    beep();
  } catch {
    // a page without sound still shows the notice
  }
  try {
    if (!areNotificationsOn()) return undefined;
    const notice = new Notification(title || fallbackTitle, { body, tag: roomId, silent: true, data: eventId });
    notices.set(roomId, notice);
    notice.addEventListener("click", () => {
      notice.close();
      window.focus();
      getDesktopBridge()?.showWindow?.();
      openRoom?.(roomId);
    });
    return notice;
  } catch {
    return undefined; // some hosts have no notices, others only allow them from a service worker
  }
}

let audio: AudioContext | undefined;
let lastBeepAt = -Infinity;

function beep(): void {
  if (Date.now() - lastBeepAt < SOUND_PAUSE_MS) return;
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
