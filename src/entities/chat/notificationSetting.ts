/** Notices of new messages outside the page: whether the browser and the person allow them. */
import { ref } from "vue";
import { useStoredValue } from "#shared/lib/storage/storedValue";

const stored = useStoredValue("message_notices", true);
const isWanted = ref(stored.value);
const permission = ref<NotificationPermission>(globalThis.Notification?.permission ?? "denied");

function want(value: boolean): void {
  isWanted.value = value;
  stored.setLSValue(value);
}

/** Asks the browser where that is still open. It answers with its own question to the person. */
async function turnOn(): Promise<void> {
  want(true);
  if (permission.value !== "granted" && globalThis.Notification)
    permission.value = await Notification.requestPermission();
}

/** A sound needs no permission of the browser. */
export const areNotificationsWanted = (): boolean => isWanted.value;

export const areNotificationsOn = (): boolean =>
  areNotificationsWanted() && globalThis.Notification?.permission === "granted";

export const useNotificationSetting = () => ({ isWanted, permission, turnOn, turnOff: () => want(false) });
