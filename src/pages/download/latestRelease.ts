/** Looks up the latest release of the phone application. */
import { settings } from "#shared/config/settings";

const TIMEOUT_MS = 10_000;

export interface Release {
  /** Such as "1.0.0". Empty if it is unknown. */
  version: string;
  /** URL of the package, or of the page with all releases. */
  apkUrl: string;
}

/** Users will install this package, so it must be on the same site as the releases. */
function isReleased(url: unknown): url is string {
  return typeof url === "string" && URL.canParse(url) && new URL(url).origin === new URL(settings.releasePage).origin;
}

/** Rejects if the service doesn't respond or returns an error. */
export async function fetchLatestRelease(): Promise<Release> {
  const response = await fetch(settings.latestRelease, { signal: AbortSignal.timeout(TIMEOUT_MS) });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const { tag_name: tag, assets } = (await response.json()) as { tag_name?: unknown; assets?: unknown };
  const files = (Array.isArray(assets) ? assets : []) as ({ name?: unknown; browser_download_url?: unknown } | null)[];
  const url = files.find((file) => String(file?.name).endsWith(".apk"))?.browser_download_url;
  return {
    version: typeof tag === "string" ? tag.replace(/^v/, "") : "",
    apkUrl: isReleased(url) ? url : settings.releasePage,
  };
}
