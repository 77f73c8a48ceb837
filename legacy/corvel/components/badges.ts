/** Badges beside the names of special users, such as moderators. */
import { icon } from "../../toolkit/dialog";
import { markup } from "../../toolkit/markup";
import type { Platform } from "../platform";

/**
 * Returns a function, so the HTML is built anew on each call. `kind` becomes a CSS class and
 * `sign` completes the name of the icon on top of the certificate.
 */
const badge = (kind: string, sign: string) => (): string =>
  String(
    markup`<div class="realperson"><span class="fa-stack fa-2x ${kind}">${icon("fas fa-certificate fa-stack-2x")}${icon(`fas fa-${sign} fa-stack-1x`)}</span></div>`,
  );

export function createBadges(platform: Platform) {
  const usertype = (address: string) => platform.sdk.user.type(address);
  const markShark = badge("shark", "flag");
  const markModerator = badge("moderator", "crown");
  const markReal = badge("real", "check");
  const markDev = badge("dev", "code");
  // The keys have to cover each type that user.type can return, since markUser calls the entry
  // without a check. The empty type gives no badge.
  const marks = { dev: markDev, real: markReal, shark: markShark, moderator: markModerator, "": () => "" };
  return {
    usertype,
    markUser: (address: string): string => marks[usertype(address)](),
    markShark,
    markModerator,
    markReal,
    markDev,
  };
}
