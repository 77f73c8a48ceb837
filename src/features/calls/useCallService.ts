import { onChatStart } from "#entities/auth/index";
import { prefetchWhenIdle } from "#shared/lib/loading/lazyComponent";
import { offerReload, reloadOrOffer } from "#shared/lib/loading/chunkErrors";
import { isNative } from "#shared/native/platform";
import { useCallStore } from "./store";
import type { CallService } from "./types";

const loadService = () => import("./service");
const loadPhoneCalls = () => import("./phone/index");
let phoneCalls: Promise<void> | undefined;
const startOnPhone = async () => (await loadPhoneCalls()).startPhoneCalls();

/** Phones need their own part first. */
async function load() {
  if (isNative) await (phoneCalls ??= startOnPhone());
  return loadService();
}

/** If the service can't be loaded, the user is offered a reload. */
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

/** Listens for incoming calls, and ends the current call when the user leaves the account. Returns a function that stops it. */
export function followCalls(): () => void {
  if (isNative)
    void load(); // the phone may have rung before the page was loaded
  else prefetchWhenIdle(loadService);
  return onChatStart({
    incomingCall: async (call) => {
      const service = await load().catch((error: unknown) => {
        void reloadOrOffer(); // after the reload it rings, if the caller still waits
        throw error;
      });
      await service.handleIncomingCall(call);
      if (isNative) (await loadPhoneCalls()).takeOverRinging(call);
    },
    stop: async () => {
      if (useCallStore().activeCall) await (await load()).leaveCall();
    },
  });
}
