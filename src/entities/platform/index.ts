/** The way to the platform's proxies and nodes, and the older client's scripts that know it. */
export { loadPlatform, type AppInitializer } from "./appInitializer";
export { legacyAppConfig, LegacyInstanceBridge, type RequestSignature } from "./instance";
export type { EditUserDataResult } from "./profileEdit";
export { loadLegacyScripts } from "./scriptLoading";
export type { SearchUserRecord } from "./userSearch";
