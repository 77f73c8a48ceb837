// Stands in for parts of the Matrix library that its client names and the messenger never uses: see vite.config.ts.
export class MatrixRTCSessionManager {
  start() {}
  stop() {}
}
export class SlidingSyncSdk {}
export class MSC3089TreeSpace {}
export const DEFAULT_TREE_POWER_LEVELS_TEMPLATE = {};
export class AutoDiscovery {}
