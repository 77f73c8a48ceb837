/** Voice and video calls between two people. */
export { permissionDeniedInfo } from "./permissions";
export { relayQuestion } from "./confirmRelay";
export { chosenDevice, rememberDevice, type CallDevice } from "./devices";
export { useCallStore, type ActiveCall, type CallStatus, type CallStore, type CallType } from "./store";
export type { CallService } from "./types";
export { followCalls, useCallService } from "./useCallService";
