/** Screens that scripts ask the application to open. The action queue uses `captcha`, `edituserinfo` and `support`. */
import { badges } from "../components/badges";
import type { Platform } from "../platform";
import { articles } from "./articles";
import { commentBanner } from "./banner";
import { solveCaptcha } from "./captcha";
import { dialogs } from "./dialogs";
import { ownKey } from "./ownKey";
import { recommender } from "./recommendations";
import { postSaver } from "./savedPosts";
import { sharing } from "./sharing";
import { wallet } from "./wallet";

type CaptchaRequest = Parameters<typeof solveCaptcha> extends [unknown, ...infer Rest] ? Rest : never;

export function screens(platform: Platform) {
  const opened = dialogs(platform);
  return {
    ...opened,
    captcha: (...request: CaptchaRequest) => solveCaptcha(platform, ...request),
    ...articles(opened.images),
    showCommentBanner: commentBanner(platform),
    recommendations: recommender(platform),
    ...badges(platform),
    ...sharing(platform),
    ...ownKey(platform),
    wallet: wallet(platform),
    saveShare: postSaver(platform),
  };
}
