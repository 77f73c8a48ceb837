/** Loads the chat component's script and creates its element. */
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import { loadScript } from "#shared/lib/loading/loadScript";
import { isTablet } from "../../lib/device";
import { isios, MD5, numfromreleasestring } from "../../lib/index";
import { toHex } from "../cryptography/encodings";
import type { Host } from "../host";
import type { Platform } from "../platform";

/** Variables that a page of the older client sets. */
const page = globalThis as {
  cordova?: unknown;
  halvorapublicpath?: string;
  packageversion?: string;
  versionsuffix?: string;
  scriptextension?: string;
};

/** In the desktop shell the component is loaded already. */
export async function loadComponent(): Promise<void> {
  // Returns before any script is requested.
  if (desktopIpc) return;
  const { packageversion, versionsuffix = "0", scriptextension = ".js" } = page;
  // The version is part of the address, so a new release isn't served from the browser's cache.
  // Without a package version it is "10".
  const version = packageversion ? `${numfromreleasestring(packageversion)}_${versionsuffix}` : "10";
  await loadScript(`chat/matrix-element.min${scriptextension}?v=${version}`);
}

/**
 * Where the style sheet's path starts: relative in the desktop shell, from the root or with no
 * prefix under Cordova, and otherwise at the page's public path.
 */
function stylePrefix(): string {
  if (desktopIpc) return "./";
  if (page.cordova) return isios() ? "" : "/";
  return page.halvorapublicpath ?? "";
}

/**
 * False becomes an empty string and the attribute stays on the element; `massmailingenabled`
 * doesn't use this and spells out "false".
 */
const flag = (value: unknown): string => (value ? "true" : "");

/**
 * The two flags are opposites. Kept apart from the other attributes so that `MatrixChat` can set
 * them again when the layout changes.
 */
export const viewAttributes = ({ mobileview }: Host) => ({ halvora: flag(!mobileview), mobile: flag(mobileview) });
export const pipAttributes = ({ mobile }: Host) => ({ pip: flag(mobile?.pip?.enabled) });

/** The component signs in with the private key in these attributes. */
const attributes = ({ app, fcmtoken = "", istest, sdk }: Platform): Record<string, string> => ({
  address: app.user.address.value!,
  privatekey: toHex(app.user.private.value!),
  ...viewAttributes(app),
  recording: "true",
  iscallsenabled: "true",
  ctheme: sdk.theme.current ?? sdk.theme.default,
  localization: app.localization.key,
  fcmtoken,
  viewtype: isTablet() ? "split" : "single",
  isSoundAvailable: flag(sdk.usersettings.meta.sound.value),
  nuvotdisabled: flag(app.nuvotdisable),
  massmailingenabled: String(Boolean(istest() || sdk.user.type(app.user.address.value!))),
  device: MD5(`${app.options.device ?? ""}${app.user.address.value}`),
  cssrules: JSON.stringify([`${stylePrefix()}css/fontawesome/css/all.min.css`]),
});

/**
 * Existing attributes are overwritten and those not named are left alone, which allows partial
 * updates.
 */
export function setAttributes(element: Element, values: Record<string, string>): void {
  for (const [name, value] of Object.entries(values)) element.setAttribute(name, value);
}

/**
 * Needs a signed-in user, since the address and private key are read without a check. The
 * attributes are set before the element enters the page, so the component finds them when it is
 * connected.
 */
export function createElement(platform: Platform): HTMLElement {
  const wrapper = Object.assign(document.createElement("div"), { className: "wrapper matrixchatwrapper" });
  const element = document.createElement("matrix-element");
  setAttributes(element, attributes(platform));
  wrapper.append(element);
  return wrapper;
}
