/** The way to the platform's proxies and nodes, and the older client's scripts that know it. */
export { getAppInitializer, type AppInitializer, type EditUserDataResult, type ProfileFields } from "./appInitializer";
export { legacyAppConfig, LegacyInstanceBridge, type RequestSignature } from "./instance";
export { loadLegacyScripts } from "./scriptLoading";
export type { SearchUserRecord } from "./userSearch";
