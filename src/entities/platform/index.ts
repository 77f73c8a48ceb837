/** The messenger's interface to the platform, `AppInitializer`, and the loading of the older client's scripts. */
export { loadPlatform, type AppInitializer } from "./appInitializer";
export { legacyAppConfig, LegacyInstanceBridge, type RequestSignature } from "./legacyApp";
export type { EditUserDataResult } from "./profileEdit";
export { loadLegacyScripts } from "./scriptLoading";
export type { SearchUserRecord } from "./userSearch";
