/**
 * Download URLs of a file. Messages contain its mxc address or a URL at the home server of that time. Whatever the host
 * in it, the file is requested from our own home servers only, so that no other server learns who views it.
 */
import { serverUrl } from "#shared/config/settings";
import { MATRIX_HOSTS, orderHostsFrom } from "#entities/chat/identifiers";

const MXC = /^mxc:\/\/([\w.:[\]-]+)\/([\w-]+)$/;
const HTTP_PATH = /^\/_matrix\/(?:media\/\w+|client\/v1\/media)\/download\/([\w.:[\]-]+)\/([\w-]+)/;

function parseMediaUrl(url: string): [server: string, id: string] | undefined {
  if (!URL.canParse(url)) return undefined;
  const [, server, id] = MXC.exec(url) ?? HTTP_PATH.exec(new URL(url).pathname) ?? [];
  return server ? [server, id] : undefined;
}

function mediaUrls(url: string, baseUrl: string, endpoint: string, query = ""): string[] {
  const file = parseMediaUrl(url);
  if (!file) return [];
  return orderHostsFrom(baseUrl || MATRIX_HOSTS[0]).map(
    (host) => `${serverUrl(host)}/_matrix/media/v3/${endpoint}/${file.join("/")}${query}`,
  );
}

/** A URL for each home server, the one in use first. Empty if `url` is no file on a home server. */
export const downloadUrls = (url: string, baseUrl: string): string[] => mediaUrls(url, baseUrl, "download");

/** The URLs of a thumbnail of about `side` pixels in width and height. */
export const thumbnailUrls = (url: string, baseUrl: string, side: number): string[] =>
  mediaUrls(url, baseUrl, "thumbnail", `?width=${side}&height=${side}&method=scale`);
