import { serverUrl } from "#shared/config/settings";
import { accessTokenName, MATRIX_HOSTS } from "#entities/chat/identifiers";
import { vault } from "#shared/lib/storage/vault";

export interface MediaRequest {
  url: string;
  authorization?: string;
}

const OPEN = "/_matrix/media/v3/";
const SIGNED = "/_matrix/client/v1/media/";
/** The version 1.x of the protocol since which servers give files to their own people only. */
const SIGNED_SINCE = 11;

const LIMIT_MS = 20_000;

const answers = new Map<string, Promise<boolean>>();

function wantsToken(server: string): Promise<boolean> {
  const known = answers.get(server);
  if (known) return known;
  const answer = (async () => {
    const response = await fetch(`${server}/_matrix/client/versions`, { signal: AbortSignal.timeout(LIMIT_MS) });
    if (!response.ok) throw new Error(`Server versions not known: ${response.status}`);
    const { versions } = (await response.json()) as { versions: string[] };
    return versions.some((version) => Number(/^v1\.(\d+)$/.exec(version)?.[1]) >= SIGNED_SINCE);
  })();
  answers.set(server, answer);
  answer.catch(() => answers.delete(server));
  return answer;
}

/**
 * How to ask for a file in the name of an account. The token goes to the home servers only, and stands in no address, since
 * addresses are copied, shared and logged.
 */
export async function mediaRequest(url: string, account: string): Promise<MediaRequest> {
  const server = MATRIX_HOSTS.map((host) => serverUrl(host)).find((address) => url.startsWith(address + OPEN));
  if (!server || !(await wantsToken(server))) return { url };
  const token = vault.get(accessTokenName(account));
  return { url: url.replace(OPEN, SIGNED), ...(token && { authorization: `Bearer ${token}` }) };
}

/**
 * What is to stay on this device the media cache keeps. A copy of the browser's own would outlive a deleted message, and the
 * account.
 */
export async function fetchMedia(address: string, account: string, signal?: AbortSignal): Promise<Response> {
  const { url, authorization } = await mediaRequest(address, account);
  return await fetch(url, { headers: authorization ? { authorization } : {}, signal, cache: "no-store" });
}
