import { serverUrl, settings } from "#shared/config/settings";
import { isInDomains } from "../text/domains";

/** Hosts of closed video servers, from the platform's list. Filled after the start. */
export const archivedVideoServers: string[] = [];

/** Replaces hosts and other parts of the address that have changed since it was stored. */
export function currentImageUrl(url: string, archivedHosts: readonly string[]): string {
  const archived = archivedHosts.map((host) => [host, settings.videoArchiveHost]);
  const rewrites = [...archived, ...settings.imageRewrites, ["https://http://", "http://"]];
  return rewrites.reduce((address, [old, current]) => address.replace(old, () => current), url);
}

/** The address to load a picture from. Profiles and posts have addresses in several older forms. */
export function normalizeImageUrl(url?: string | null): string {
  if (!url) return "";
  const full = /^(http|data:|blob:)/.test(url) ? url : settings.siteImages + url;
  return currentImageUrl(full, archivedVideoServers);
}

const hostOf = (server: string) => new URL(serverUrl(server)).hostname;

/** Whether pictures of strangers may load from the picture's host. The owner of any other host would learn the user's IP address. */
export function isOnAllowedHost(url: string): boolean {
  const address = normalizeImageUrl(url);
  if (/^(data|blob):/.test(address)) return true;
  if (!URL.canParse(address)) return false;
  const { hostname } = new URL(address);
  const { imageHosts, imageHost, pictureService, siteImages, videoArchiveHost, matrixHost, matrixMirrors } = settings;
  const platforms = [imageHost, pictureService, siteImages, videoArchiveHost];
  const allowed = [...imageHosts, ...platforms, matrixHost, ...matrixMirrors].map(hostOf);
  return isInDomains(hostname, allowed);
}
