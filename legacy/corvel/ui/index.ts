/** Screens that scripts ask the application to open. The action queue uses `captcha`, `edituserinfo` and `support`. */
import { createBadges } from "../components/badges";
import type { Platform } from "../platform";
import { createArticleDecoration } from "./articles";
import { createCommentBanner } from "./banner";
import { solveCaptcha } from "./captcha";
import { createDialogs } from "./dialogs";
import { createKeyDialogs } from "./ownKey";
import { createRecommender } from "./recommendations";
import { createPostSaver } from "./savedPosts";
import { createSharingDialogs } from "./sharing";
import { createWalletScreens } from "./wallet";

/**
 * The parameters of `solveCaptcha` without the first one. Deriving them keeps the `captcha`
 * signature below in step with that function, while scripts don't have to pass the platform.
 */
type CaptchaRequest = Parameters<typeof solveCaptcha> extends [unknown, ...infer Rest] ? Rest : never;

export function createScreens(platform: Platform) {
  // Created before the returned object, because the article decoration needs its `images` method
  // as well.
  const dialogs = createDialogs(platform);
  // Several groups are spread into one flat object, so their method names have to differ: a later
  // group would silently replace an earlier method of the same name.
  return {
    ...dialogs,
    captcha: (...request: CaptchaRequest) => solveCaptcha(platform, ...request),
    ...createArticleDecoration(dialogs.images),
    showCommentBanner: createCommentBanner(platform),
    recommendations: createRecommender(platform),
    ...createBadges(platform),
    ...createSharingDialogs(platform),
    ...createKeyDialogs(platform),
    wallet: createWalletScreens(platform),
    saveShare: createPostSaver(platform),
  };
}
