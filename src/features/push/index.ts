/** Notices of the phone: of messages and calls, also while the application does not run. */
import { onChatStart } from "#entities/auth/index";
import { withTimeout } from "#shared/lib/async/timeout";
import { isNative } from "#shared/native/platform";

/** The next account waits for it. */
const LEAVING_MS = 2000;

/** Only phones load it. */
const load = () => import("./pushService");

/** Joins the phone's notices to the account in use. The returned function takes that back. */
export function followPushes(): () => void {
  if (!isNative) return () => {};
  const failed = (error: unknown) => console.error("[PushService] not started:", error);
  load().then(({ listenToPhone }) => listenToPhone(), failed);
  return onChatStart({
    ready: async () => {
      (await load()).init().catch(failed); // the person may take long to answer the phone's question
    },
    stop: async () => withTimeout((await load()).leaveAccount(), LEAVING_MS, "telling the phone"),
  });
}
