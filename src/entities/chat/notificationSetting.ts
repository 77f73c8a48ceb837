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

/** The user's setting. A sound needs nothing else; to show a notification, the browser's permission is needed as well. */
export const areNotificationsWanted = (): boolean => isWanted.value;

export const hasNotificationPermission = (): boolean => globalThis.Notification?.permission === "granted";

export const useNotificationSetting = () => ({ isWanted, permission, turnOn, turnOff: () => setWanted(false) });
