/** Classes for displaying records of the chain on pages of the older client. */
import { displays } from "#entities/platform/records/displays";
import { hCollection } from "./hCollection";
import { hComment } from "./hComment";
import { hMiniapp } from "./hMiniapp";
import { hRemove } from "./hRemove";
import { hSettings } from "./hSettings";
import { hShare } from "./hShare";
import { hUserInfo } from "./hUserInfo";

export { hCollection, hComment, hMiniapp, hRemove, hSettings, hShare, hUserInfo };

/** Adds the classes to `kits.alias`, through which records are converted for display. */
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
