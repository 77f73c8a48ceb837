/** What views of the older client show of the chain's records. */
import { displays } from "../../src/entities/platform/records/displays.ts";
import { hCollection } from "./hCollection.ts";
import { hComment } from "./hComment.ts";
import { hMiniapp } from "./hMiniapp.ts";
import { hRemove } from "./hRemove.ts";
import { hSettings } from "./hSettings.ts";
import { hShare } from "./hShare.ts";
import { hUserInfo } from "./hUserInfo.ts";

export { hCollection, hComment, hMiniapp, hRemove, hSettings, hShare, hUserInfo };

/** Lets records find their display forms; `kits.alias` lists them then. */
export function addDisplays(): void {
  Object.assign(displays, {
    userInfo: hUserInfo,
    comment: hComment,
    share: hShare,
    collection: hCollection,
    contentDelete: hRemove,
    settings: hSettings,
    miniapp: hMiniapp,
  });
}
