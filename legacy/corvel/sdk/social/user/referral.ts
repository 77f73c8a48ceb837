/** Asks a new user once whether to follow the account whose invitation link was used. */
import { AVATAR_COLORS, avatarColorIndex, initialsOf } from "#shared/lib/text/avatarName";
import { dialog } from "../../../../toolkit/index";
import { markup } from "../../../../toolkit/markup";
import type { Platform } from "../../../platform";

/** The name is escaped. */
function question(text: string, name: string, picture: string) {
  const color = AVATAR_COLORS[avatarColorIndex(name)];
  const avatar = /^https?:/i.test(picture)
    ? markup`<img src="${picture}" alt="">`
    : markup`<span class="letter" style="background:${color}">${initialsOf(name)}</span>`;
  return markup`<div class="question">${text} ${name}?</div><div class="user">${avatar} <b>${name}</b></div>`;
}

export async function offerReferral(platform: Platform, me: string): Promise<void> {
  const { api, app, sdk } = platform;
  const key = `${me}subscribeRef`;
  const referrer = localStorage.getItem(key);
  if (!referrer) return;
  localStorage.removeItem("ref");
  await sdk.users.get(referrer, undefined, true);
  const profile = app.hsdk.userInfo.get(referrer);
  const account = app.Actions.getCurrentAccount();
  if (!profile || !account) return;
  await account.updateUnspents();
  const isUnanswered = app.user.address.value === me && localStorage.getItem(key) === referrer;
  if (!isUnanswered || !account.getActualUnspents(true).length) return;

  localStorage.removeItem(key);
  const { e } = app.localization;
  dialog({
    html: String(question(e("e13290"), profile.name || referrer, profile.image)),
    btn1text: e("dyes"),
    btn2text: e("dno"),
    class: "refadd",
    success: () => api.actions.notificationsTurnOn(referrer),
  });
}
