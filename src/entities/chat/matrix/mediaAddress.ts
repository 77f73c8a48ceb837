/**
 * Where the home servers have a file. Messages name it by its mxc address, or by that at the home server of then. Only
 * ours are asked for it, whatever host stands there, so no other learns who looks at it.
 */
import { serverUrl } from "#shared/config/settings";
import { MATRIX_HOSTS, orderHostsFrom } from "#entities/chat/identifiers";

const MXC = /^mxc:\/\/([\w.:[\]-]+)\/([\w-]+)$/;
const HTTP_PATH = /^\/_matrix\/(?:media\/\w+|client\/v1\/media)\/download\/([\w.:[\]-]+)\/([\w-]+)/;

function parse(url: string): [server: string, id: string] | undefined {
  if (!URL.canParse(url)) return undefined;
  const [, server, id] = MXC.exec(url) ?? HTTP_PATH.exec(new URL(url).pathname) ?? [];
  return server ? [server, id] : undefined;
}

function addresses(url: string, baseUrl: string, kind: string, query = ""): string[] {
  const file = parse(url);
  if (!file) return [];
  return orderHostsFrom(baseUrl || MATRIX_HOSTS[0]).map(
    (host) => `${serverUrl(host)}/_matrix/media/v3/${kind}/${file.join("/")}${query}`,
  );
}

/** One for each home server, the one in use first; none when it can't be there. */
export const downloadUrls = (url: string, baseUrl: string): string[] => addresses(url, baseUrl, "download");

/** The same for a picture made small: `side` is about the length of its sides. */
export const thumbnailUrls = (url: string, baseUrl: string, side: number): string[] =>
  addresses(url, baseUrl, "thumbnail", `?width=${side}&height=${side}&method=scale`);
