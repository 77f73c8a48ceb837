import { toProxyUrls } from "#entities/platform/nodeFailover";
import { settings } from "#shared/config/settings";
import { archivedVideoServers } from "#shared/lib/media/imageUrl";
import { waitForRequiredTor } from "#shared/native/torChoice";

/** Loads the list of closed video servers. Their pictures are loaded from an archive instead. */
export async function loadArchivedVideoServers(): Promise<void> {
  if (archivedVideoServers.length) return;
  await waitForRequiredTor();
  try {
    const [proxy] = toProxyUrls(settings.proxies);
    const response = await fetch(`${proxy}/peertubeserversList`, { signal: AbortSignal.timeout(10_000) });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    const { data } = (await response.json()) as { data?: { archivedPeertubeServers?: unknown } };
    const hosts = data?.archivedPeertubeServers;
    if (Array.isArray(hosts)) archivedVideoServers.push(...hosts.filter((host) => host && typeof host === "string"));
  } catch (error) {
    console.warn("[image-url] Could not load peertube servers list:", error);
  }
}
