/** The keys of the account's chat, which its profile tells to others. */
import { dialog } from "../../../toolkit/index";
import { markup } from "../../../toolkit/markup";
import type { hUserInfo } from "../../../display/index";
import type { Platform } from "../../platform";

export class AccountKeys {
  readonly #platform: Platform;
  clbks = {};

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  init = async (): Promise<void> => {};

  /** Gives the profile when it lacks keys, else fails with what stands in the way. */
  need = async (): Promise<hUserInfo> => {
    const { Actions, hsdk, user } = this.#platform.app;
    if (!(await new Promise<boolean>((answer) => user.isState(answer)))) throw "state";
    const profile = hsdk.userInfo.getmy();
    if (!profile) throw "me";
    // a profile on its way to the chain may bring them
    if (profile.temp || Actions.getCurrentAccount()?.getTempActions("userInfo").length) throw "temprelaystorage";
    if (profile.keys.length) throw "exist";
    return profile;
  };

  haskeys = async (): Promise<void> => {
    const reason = await this.need().then(
      () => "empty",
      (code: unknown) => code,
    );
    if (reason !== "exist") throw reason;
  };

  error = (failure: string): void => {
    const { meta, nav } = this.#platform.app;
    const href = "userpage?id=test&opeanimage=true";
    dialog({
      class: "one",
      html: String(
        markup`${meta?.fullname} chat ask you to generate encryption keys. But some error with your profile update was occuried:<br><b>${failure}</b>`,
      ),
      btn1text: "Edit profile",
      success: () => nav.api.load({ open: true, href, history: true }),
    });
  };
}
