/** Whether the user wants notifications of new messages, and whether the browser allows them. */
import { ref } from "vue";
import { useStoredValue } from "#shared/lib/storage/storedValue";

const stored = useStoredValue("message_notices", true);
const isWanted = ref(stored.value);
const permission = ref<NotificationPermission>(globalThis.Notification?.permission ?? "denied");

function setWanted(value: boolean): void {
  isWanted.value = value;
  stored.setLSValue(value);
}

/** If the browser's permission is missing, the browser asks the user for it. */
async function turnOn(): Promise<void> {
  setWanted(true);
  if (permission.value !== "granted" && globalThis.Notification)
    permission.value = await Notification.requestPermission();
}

/** Decides whether a sound is played, which needs no permission from the browser. */
export const areNotificationsWanted = (): boolean => isWanted.value;

export const areNotificationsOn = (): boolean =>
  areNotificationsWanted() && globalThis.Notification?.permission === "granted";

export const useNotificationSetting = () => ({ isWanted, permission, turnOn, turnOff: () => setWanted(false) });
