import { tryOnScopeDispose, useEventListener, useTimeoutFn } from "@vueuse/core";
import type { MatrixClientService } from "#entities/chat/matrix/index";

const REPEAT_MS = 3000;
const STOP_MS = 3000;

/** Tells a room that its user is typing, and that this has ended. */
export function useTyping(service: Pick<MatrixClientService, "setTyping">) {
  let told: { at: number; stop(): void } | undefined;
  const pause = useTimeoutFn(stopTyping, STOP_MS, { immediate: false });

  function noteTyping(roomId: string): void {
    pause.start();
    if (told && Date.now() - told.at < REPEAT_MS) return;
    told = { at: Date.now(), stop: () => void service.setTyping(roomId, false) };
    void service.setTyping(roomId, true);
  }

  function stopTyping(): void {
    pause.stop();
    told?.stop();
    told = undefined;
  }

  useEventListener("pagehide", stopTyping);
  tryOnScopeDispose(stopTyping);
  return { noteTyping, stopTyping };
}
