/**
 * Recognizes links to the platform's own site, and converts them between its scheme and web addresses. Also decides which
 * pictures may be shown. The letter case of links is kept, since profiles are identified by case-sensitive addresses.
 */
import { settings } from "#shared/config/settings";
import { isOnAllowedHost } from "#shared/lib/media/imageUrl";
import { isInOlderShell } from "#entities/platform/lib/device";

/** Configuration of the platform's site. */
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

/** Pages on the same host that don't belong to the site. */
const OUTSIDE = /\/(?:embedvideo\.php|docs|blockexplorer)/i;

/** Returns the path within the site, or undefined for other links. */
function pathInSite(link: string): string | undefined {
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

/** Native shells load the page with their own schemes, where links need "https:". */
export const getcommonlinkProtocol = (): string =>
  globalThis.location?.protocol === "http:" && !isInOlderShell() ? "http:" : "https:";

/** Whether the link leads to the platform's site. */
export const thislink = (link = ""): boolean => pathInSite(link) !== undefined;

/** As a web address, for display. */
export function formatInternalLink(link = ""): string {
  const path = link.toLowerCase().startsWith(scheme()) ? pathInSite(link) : undefined;
  return path === undefined ? link : `https://${siteHost()}/${path}`;
}

/** As a link within the site to which this page belongs. */
export function formatInternalLinkHref(link = ""): string {
  const path = isInOlderShell() ? undefined : pathInSite(link);
  const host = globalThis.location?.host || siteHost();
  return path === undefined ? link : `${getcommonlinkProtocol()}//${host}${publicPath()}${path}`;
}

/** With the platform's scheme, as links are stored in posts. */
export function formatInternalLinkReverse(link = ""): string {
  const path = pathInSite(link);
  return path ? scheme() + path : link;
}

/** Whether opening the address would run a script or show content that the address itself contains. */
export const isScript = (url: unknown): boolean =>
  /^(?:javascript|data|vbscript):/i.test(String(url).replace(/[\0-\x20]/g, ""));

/** The path of a picture on a video server of the platform. */
const VIDEO_SERVER_PICTURE = /images\/[\da-f]{32}\/[\da-f]{32}-original\.jpg/;

/** Allows pictures from this page's host, from known image hosts and from video servers. */
export function checkIfAllowedImage(address: unknown): address is string {
  if (typeof address !== "string" || !address) return false;
  if (address.startsWith("data:")) return true;
  const url = URL.parse(address, globalThis.location?.href);
  return (
    !url ||
    url.host === globalThis.location?.host ||
    VIDEO_SERVER_PICTURE.test(url.pathname) ||
    isOnAllowedHost(url.href)
  );
}

export const checkIfAllowedImageApply = (address?: string | null): string =>
  checkIfAllowedImage(address) ? address : "";

/** Checks only the file extension. */
export const checkUrlForImage = (address: string): boolean => /\.(?:jpe?g|gif|png)/i.test(address.split("?")[0]);
