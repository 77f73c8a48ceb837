/** The encryption keys for the chat, which an account publishes in its profile. */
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

  /** Resolves with the profile if it lacks keys. Otherwise rejects with the reason why none can be added. */
  need = async (): Promise<hUserInfo> => {
    const { Actions, hsdk, user } = this.#platform.app;
    if (!(await new Promise<boolean>((resolve) => user.isState(resolve)))) throw "state";
    const profile = hsdk.userInfo.getmy();
    if (!profile) throw "me";
    // a pending change of the profile may contain the keys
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
