import { onChatStart } from "#entities/auth/index";
import { loadLater } from "#shared/lib/laterComponent";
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

const operations: CallService = {
  startCall: async (roomId, type) => (await load()).startCall(roomId, type),
  answerCall: async () => (await load()).answerCall(),
  rejectCall: async () => (await load()).rejectCall(),
  hangup: async () => (await load()).hangup(),
  toggleMute: async () => (await load()).toggleMute(),
  toggleCamera: async () => (await load()).toggleCamera(),
  toggleScreenShare: async () => (await load()).toggleScreenShare(),
  setAudioDevice: async (deviceId) => (await load()).setAudioDevice(deviceId),
  setVideoDevice: async (deviceId) => (await load()).setVideoDevice(deviceId),
};

export const useCallService = (): CallService => operations;

/** Lets the page ring, and ends its call when the account is left. The returned function takes that back. */
export function followCalls(): () => void {
  if (isNative)
    void load(); // the phone may have rung before the page was there
  else loadLater(loadService);
  return onChatStart({
    incomingCall: async (call) => {
      await (await load()).handleIncomingCall(call);
      if (isNative) (await loadPhoneSide()).takeOverRinging(call);
    },
    stop: async () => {
      if (useCallStore().activeCall) await (await load()).leaveCall();
    },
  });
}
