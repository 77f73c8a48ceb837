/** Small services that the site's screens share. */
import type { Platform } from "../platform.ts";
import { accountActions } from "./accountActions.ts";
import { addressField } from "./addressField.ts";
import { badgeCounter } from "./badge.ts";
import { hintMarker } from "./hintMarker.ts";
import { keypair } from "./keys.ts";
import { names } from "./names.ts";
import { postMenu } from "./postMenu.ts";
import { tooltips } from "./tooltips.ts";
import { upButton } from "./upButton.ts";

export function services(platform: Platform) {
  const { app } = platform;
  return {
    keypair: (text: string) => keypair(platform, text),
    /** Pages make these two with `new`. */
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
