import { tryOnScopeDispose, useEventListener, useTimeoutFn } from "@vueuse/core";
import type { MatrixClientService } from "#entities/chat/matrix/index";

const REPORT_INTERVAL_MS = 3000;
const STOP_DELAY_MS = 3000;

/** Shows the other members of a room that the user is typing. */
export function useTyping(service: Pick<MatrixClientService, "setTyping">) {
  let reported: { at: number; stop(): void } | undefined;
  const idleTimer = useTimeoutFn(stopTyping, STOP_DELAY_MS, { immediate: false });

  function reportTyping(roomId: string): void {
    idleTimer.start();
    if (reported && Date.now() - reported.at < REPORT_INTERVAL_MS) return;
    reported = { at: Date.now(), stop: () => void service.setTyping(roomId, false) };
    void service.setTyping(roomId, true);
  }

  function stopTyping(): void {
    idleTimer.stop();
    reported?.stop();
    reported = undefined;
  }

  useEventListener("pagehide", stopTyping);
  tryOnScopeDispose(stopTyping);
  return { reportTyping, stopTyping };
}
