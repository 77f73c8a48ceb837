import { onChatStart } from "#entities/auth/index";
import { prefetchWhenIdle } from "#shared/lib/loading/lazyComponent";
import { offerReload, reloadOrOffer } from "#shared/lib/loading/chunkErrors";
import { isNative } from "#shared/native/platform";
import { useCallStore } from "./store";
import type { CallService } from "./types";

const loadService = () => import("./service");
const loadPhoneSide = () => import("./phone/index");
let phoneSide: Promise<void> | undefined;
const startPhoneSide = async () => (await loadPhoneSide()).startPhoneCalls();

/** Comes with the first call, or once the page rests. On a phone its side of calls comes before. */
async function load() {
  if (isNative) await (phoneSide ??= startPhoneSide());
  return loadService();
}

/** Who presses a button learns why nothing comes of it. */
async function run(operation: (service: Awaited<ReturnType<typeof load>>) => void | Promise<void>): Promise<void> {
  const service = await load().catch((error: unknown) => console.warn("[call-service] not loaded:", error));
  if (service) await operation(service);
  else await offerReload();
}

const operations: CallService = {
  startCall: (roomId, type) => run((service) => service.startCall(roomId, type)),
  answerCall: () => run((service) => service.answerCall()),
  rejectCall: () => run((service) => service.rejectCall()),
  hangup: () => run((service) => service.hangup()),
  toggleMute: () => run((service) => service.toggleMute()),
  toggleCamera: () => run((service) => service.toggleCamera()),
  toggleScreenShare: () => run((service) => service.toggleScreenShare()),
  setAudioDevice: (deviceId) => run((service) => service.setAudioDevice(deviceId)),
  setVideoDevice: (deviceId) => run((service) => service.setVideoDevice(deviceId)),
};

export const useCallService = (): CallService => operations;

/** Lets the page ring, and ends its call when the account is left. The returned function takes that back. */
export function followCalls(): () => void {
  if (isNative)
    void load(); // the phone may have rung before the page was there
  else prefetchWhenIdle(loadService);
  return onChatStart({
    incomingCall: async (call) => {
      const service = await load().catch((error: unknown) => {
        void reloadOrOffer(); // it rings then, if the caller still waits
        throw error;
      });
      await service.handleIncomingCall(call);
      if (isNative) (await loadPhoneSide()).takeOverRinging(call);
    },
    stop: async () => {
      if (useCallStore().activeCall) await (await load()).leaveCall();
    },
  });
}
