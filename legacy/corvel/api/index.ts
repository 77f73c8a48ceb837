/** Small services that the site's screens share. */
import type { Platform } from "../platform";
import { createAccountActions } from "./accountActions";
import { createAddressField } from "./addressField";
import { createBadgeCounter } from "./badge";
import { showHintMarker } from "./hintMarker";
import { readKeyPair } from "./keys";
import { createNameLookup } from "./names";
import { createPostMenu } from "./postMenu";
import { createTooltips } from "./tooltips";
import { createUpButton } from "./upButton";

export function createServices(platform: Platform) {
  const { app } = platform;
  return {
    keypair: (text: string) => readKeyPair(platform, text),
    /** Pages call these two with `new`. */
    upbutton: createUpButton.bind(null, app),
    plissing: showHintMarker,
    ...createTooltips(app),
    electron: createBadgeCounter(),
    inputs: { user: createAddressField(platform) },
    actions: createAccountActions(platform),
    ...createNameLookup(platform),
    metmenu: createPostMenu(platform),
  };
}
