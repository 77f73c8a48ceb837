/**
 * Links into the platform's own site: with its scheme, or as web addresses of its host or of the page's. Only a link's real
 * host counts, and its letter case is kept: profiles are named by addresses with capitals. And which pictures may be shown.
 */
import { settings } from "#shared/config/settings";
import { isKnownPicture } from "#shared/lib/media/imageUrl";
import { isInOlderShell } from "#entities/platform/lib/device";

/** What a site of the platform may set. */
const page = globalThis as {
  project_config?: { protocol?: string; url?: string; turl?: string };
  halvorapublicpath?: string;
  testhalvora?: boolean;
};
export const linkScheme = (): string => page.project_config?.protocol || "merelin";
const scheme = () => `${linkScheme()}://`;
const publicPath = () => page.halvorapublicpath || "/";

function siteHost(): string {
  const { url, turl } = page.project_config ?? {};
  return (page.testhalvora ? turl : url) || settings.postLinkHosts[0];
}

/** These pages stand beside the site. */
const OUTSIDE = /\/(?:embedvideo\.php|docs|blockexplorer)/i;

/** What follows the site's address in a link; nothing for links that lead elsewhere. */
function placeInSite(link: string): string | undefined {
  if (OUTSIDE.test(link)) return undefined;
  if (link.toLowerCase().startsWith(scheme())) return link.slice(scheme().length);
  const url = URL.parse(link);
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  const path = url.pathname + url.search + url.hash;
  const isBelowPage = path.startsWith(publicPath());
  const isOnSite = [siteHost(), `www.${siteHost()}`].includes(url.host);
  if (!isOnSite && !(isBelowPage && url.host === globalThis.location?.host)) return undefined;
  return path.slice(isBelowPage ? publicPath().length : 1);
}

/** Shells have schemes of their own for the page. */
export const getcommonlinkProtocol = (): string =>
  globalThis.location?.protocol === "http:" && !isInOlderShell() ? "http:" : "https:";

export const thislink = (link = ""): boolean => placeInSite(link) !== undefined;

/** As people read it. */
export function formatInternalLink(link = ""): string {
  const place = link.toLowerCase().startsWith(scheme()) ? placeInSite(link) : undefined;
  return place === undefined ? link : `https://${siteHost()}/${place}`;
}

/** Leads to the same place of the site that this page belongs to. */
export function formatInternalLinkHref(link = ""): string {
  const place = isInOlderShell() ? undefined : placeInSite(link);
  const host = globalThis.location?.host || siteHost();
  return place === undefined ? link : `${getcommonlinkProtocol()}//${host}${publicPath()}${place}`;
}

/** With the platform's scheme, as posts keep it. */
export function formatInternalLinkReverse(link = ""): string {
  const place = placeInSite(link);
  return place ? scheme() + place : link;
}

/** Whether an address runs something, or shows a page of its own making, where it is opened. */
export const isScript = (address: unknown): boolean =>
  /^(?:javascript|data|vbscript):/i.test(String(address).replace(/[\0-\x20]/g, ""));

/** A picture as video servers of the platform keep it. */
const SERVER_PICTURE = /images\/[\da-f]{32}\/[\da-f]{32}-original\.jpg/;

/** Whether a picture that a post names may be shown: one of the page itself, of a known host or of a video server. */
export function checkIfAllowedImage(address: unknown): address is string {
  if (typeof address !== "string" || !address) return false;
  if (address.startsWith("data:")) return true;
  const url = URL.parse(address, globalThis.location?.href);
  return (
    !url || url.host === globalThis.location?.host || SERVER_PICTURE.test(url.pathname) || isKnownPicture(url.href)
  );
}

export const checkIfAllowedImageApply = (address?: string | null): string =>
  checkIfAllowedImage(address) ? address : "";

/** By its name. */
export const checkUrlForImage = (address: string): boolean => /\.(?:jpe?g|gif|png)/i.test(address.split("?")[0]);
