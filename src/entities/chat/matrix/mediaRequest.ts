import { serverUrl } from "#shared/config/settings";
import { accessTokenName, MATRIX_HOSTS } from "#entities/chat/identifiers";
import { vault } from "#shared/lib/storage/vault";

export interface MediaRequest {
  url: string;
  authorization?: string;
}

const PUBLIC_PATH = "/_matrix/media/v3/";
const AUTHENTICATED_PATH = "/_matrix/client/v1/media/";
/** Since version 1.11 of the protocol, servers require an access token for files. */
const AUTHENTICATED_SINCE_MINOR = 11;

const VERSIONS_TIMEOUT_MS = 20_000;

/** By server. */
const tokenRequirements = new Map<string, Promise<boolean>>();

function requiresToken(server: string): Promise<boolean> {
  const known = tokenRequirements.get(server);
  if (known) return known;
  const requirement = fetchTokenRequirement(server);
  tokenRequirements.set(server, requirement);
  requirement.catch(() => tokenRequirements.delete(server));
  return requirement;
}

async function fetchTokenRequirement(server: string): Promise<boolean> {
  const url = `${server}/_matrix/client/versions`;
  const response = await fetch(url, { signal: AbortSignal.timeout(VERSIONS_TIMEOUT_MS) });
  if (!response.ok) throw new Error(`Server versions not known: ${response.status}`);
  const { versions } = (await response.json()) as { versions: string[] };
  return versions.some((version) => Number(/^v1\.(\d+)$/.exec(version)?.[1]) >= AUTHENTICATED_SINCE_MINOR);
}

/**
 * The request for a file on behalf of an account. Only our home servers get the access token, and never in the URL,
 * since URLs are copied, shared and logged.
 */
export async function mediaRequest(url: string, account: string): Promise<MediaRequest> {
  const server = MATRIX_HOSTS.map((host) => serverUrl(host)).find((address) => url.startsWith(address + PUBLIC_PATH));
  if (!server || !(await requiresToken(server))) return { url };
  const token = vault.get(accessTokenName(account));
  return { url: url.replace(PUBLIC_PATH, AUTHENTICATED_PATH), ...(token && { authorization: `Bearer ${token}` }) };
}

/**
 * Bypasses the browser's cache, whose copy would outlive a deleted message or account. Files are kept in the media
 * cache.
 */
export async function fetchMedia(address: string, account: string, signal?: AbortSignal): Promise<Response> {
  const { url, authorization } = await mediaRequest(address, account);
  return await fetch(url, { headers: authorization ? { authorization } : {}, signal, cache: "no-store" });
}
