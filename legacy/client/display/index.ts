/** What views of the older client show of the chain's records. */
export { hCollection } from "./hCollection.ts";
export { hComment } from "./hComment.ts";
export { hMiniapp } from "./hMiniapp.ts";
export { hRemove } from "./hRemove.ts";
export { hSettings } from "./hSettings.ts";
export { hShare } from "./hShare.ts";
export { hUserInfo } from "./hUserInfo.ts";
