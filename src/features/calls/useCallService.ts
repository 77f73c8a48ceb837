import { onChatStart } from "#entities/auth/index";
import { useCallStore } from "./store";
import type { CallService } from "./types";

/** Comes with the first call. */
const load = () => import("./service");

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
export const followCalls = (): (() => void) =>
  onChatStart({
    incomingCall: async (call) => (await load()).handleIncomingCall(call),
    stop: async () => {
      if (useCallStore().activeCall) await (await load()).leaveCall();
    },
  });
