/** Small services that the site's screens share. */
import type { Platform } from "../platform";
import { accountActions } from "./accountActions";
import { addressField } from "./addressField";
import { badgeCounter } from "./badge";
import { hintMarker } from "./hintMarker";
import { keypair } from "./keys";
import { names } from "./names";
import { postMenu } from "./postMenu";
import { tooltips } from "./tooltips";
import { upButton } from "./upButton";

export function services(platform: Platform) {
  const { app } = platform;
  return {
    keypair: (text: string) => keypair(platform, text),
    /** Pages call these two with `new`. */
    upbutton: upButton.bind(null, app),
    plissing: hintMarker,
    ...tooltips(app),
    electron: badgeCounter(),
    inputs: { user: addressField(platform) },
    actions: accountActions(platform),
    ...names(platform),
    metmenu: postMenu(platform),
  };
}
