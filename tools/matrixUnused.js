// Replaces parts of the Matrix library that its client imports, but the messenger never uses: see vite.config.ts.
export class MatrixRTCSessionManager {
  start() {}
  stop() {}
}
export class SlidingSyncSdk {}
export class MSC3089TreeSpace {}
export const DEFAULT_TREE_POWER_LEVELS_TEMPLATE = {};
export class AutoDiscovery {}
export class GroupCallEventHandler {
  groupCalls = new Map();
  getGroupCallById() {}
  stop() {}
}
export class GroupCall {}
export class GroupCallUnknownDeviceError extends Error {}
const none = {};
export {
  none as GroupCallErrorCode,
  none as GroupCallEvent,
  none as GroupCallIntent,
  none as GroupCallState,
  none as GroupCallStatsReportEvent,
  none as GroupCallType,
};
