/** What scripts ask the application to show. The action queue asks for `captcha`, `edituserinfo` and `support`. */
import { badges } from "../bridge/badges.ts";
import type { Platform } from "../platform.ts";
import { articles } from "./articles.ts";
import { commentBanner } from "./banner.ts";
import { solveCaptcha } from "./captcha.ts";
import { dialogs } from "./dialogs.ts";
import { ownKey } from "./ownKey.ts";
import { recommender } from "./recommendations.ts";
import { postSaver } from "./savedPosts.ts";
import { sharing } from "./sharing.ts";
import { wallet } from "./wallet.ts";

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
