/** Push notifications on phones, for messages and calls while the application is closed. */
import { onChatStart } from "#entities/auth/index";
import { withTimeout } from "#shared/lib/async/timeout";
import { isNative } from "#shared/native/platform";

/** Switching to another account waits for this. */
const LEAVE_TIMEOUT_MS = 2000;

/** Loaded on phones only. */
const load = () => import("./pushService");

/** Connects the phone's notifications with the account in use. Returns a function that disconnects them. */
export function connectPushes(): () => void {
  if (!isNative) return () => {};
  const logFailure = (error: unknown) => console.error("[PushService] not started:", error);
  load().then(({ listenToPhone }) => listenToPhone(), logFailure);
  return onChatStart({
    ready: async () => {
      (await load()).init().catch(logFailure); // not awaited, since the user may take long to answer the permission prompt
    },
    stop: async () => withTimeout((await load()).leaveAccount(), LEAVE_TIMEOUT_MS, "leaving the account"),
  });
}
