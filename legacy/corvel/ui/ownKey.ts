/** Shows the user's private key, so that it can be written down. */
import { isMobile } from "../../lib/device";
import { dialog } from "../../toolkit/index";
import type { Platform } from "../platform";

interface KeySettings {
  text?: string;
  successLabel?: string;
  faillabel?: string;
  showsavelabel?: boolean;
  afterregistration?: boolean;
  fail?(): void;
}

export function createKeyDialogs({ app }: Platform) {
  const e = (key: string) => app.localization.e(key);
  // The fields of `essenseData` come after `dumpkey`, so a caller could override it.
  const open = (history: boolean, essenseData: object): void =>
    app.nav.api.load({
      open: true,
      href: "pkview",
      inWnd: true,
      history,
      essenseData: { dumpkey: true, ...essenseData },
    });

  const showmykeyfast = ({ showsavelabel }: KeySettings = {}): void => open(false, { showsavelabel });

  // Opens the key page only after the user confirms the dialog, and with a history entry.
  // `showmykeyfast` skips the dialog and the entry. Empty labels fall back to the localized texts.
  function showmykey(settings: KeySettings = {}): void {
    const { text, successLabel, faillabel, showsavelabel, afterregistration, fail } = settings;
    dialog({
      class: "zindex accepting accepting2",
      html: text || e("e13188"),
      btn1text: successLabel || e("e13261"),
      btn2text: faillabel || e("e13262"),
      success: () => open(true, { showsavelabel, afterregistration }),
      fail,
    });
  }

  /** The key has to be shown once after the registration. */
  function needsShowing(): boolean {
    try {
      // A missing entry reads as "false". The comparison with `true` is strict, so a stored 1 or a
      // quoted "true" doesn't count.
      return JSON.parse(localStorage.getItem(`needshowkey_${app.user.address.value}`) ?? "false") === true;
    } catch {
      // Text that isn't valid JSON means that nothing has to be shown.
      return false;
    }
  }

  function showkeyafterregistration(done?: () => void): void {
    app.user.isState((isSignedIn) => {
      if (isSignedIn && needsShowing()) (isMobile() ? showmykey : showmykeyfast)({ showsavelabel: true });
    });
    // Runs without waiting for the user to look at the key, and also when there is nothing to
    // show.
    done?.();
  }

  return { showmykeyfast, showmykey, showkeyafterregistration };
}
