/** Finds a home server that answers. While requests go through Tor, none is probed and the current one stays. */
import { serverUrl } from "#shared/config/settings";
import { hostFromUrl, MATRIX_HOSTS } from "#entities/chat/identifiers";
import type { MatrixClientService } from "./clientService";

const PROBE_TIMEOUT_MS = 4000;

export async function probeHost({ baseUrl, torProxyUrl }: MatrixClientService, host: string): Promise<boolean> {
  if (torProxyUrl) return hostFromUrl(host) === hostFromUrl(baseUrl);
  try {
    const url = `${serverUrl(host)}/_matrix/client/versions`;
    const response = await fetch(url, { signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) });
    return response.ok && "versions" in (await response.json()); // a captive portal answers with a page of its own
  } catch {
    return false;
  }
}

export async function findLiveHost(
  service: MatrixClientService,
  hosts: readonly string[],
): Promise<string | undefined> {
  if (service.torProxyUrl) return service.baseUrl;
  for (const host of hosts) if (await probeHost(service, host)) return host;
  return undefined;
}

/** The home server to start with: the default one when none answers. */
export const pingServers = async (service: MatrixClientService): Promise<string> =>
  (await findLiveHost(service, MATRIX_HOSTS)) ?? MATRIX_HOSTS[0];
