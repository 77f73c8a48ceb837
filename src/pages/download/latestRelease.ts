/** The newest application for phones. */
import { settings } from "#shared/config/settings";

const LIMIT_MS = 10_000;

export interface Release {
  /** "1.0.0"; empty when it isn't known. */
  version: string;
  /** The package, or the page on which it can be found. */
  apkUrl: string;
}

/** People install what this names: a package is taken only from where the releases are. */
function isReleased(url: unknown): url is string {
  return typeof url === "string" && URL.canParse(url) && new URL(url).origin === new URL(settings.releasePage).origin;
}

/** Rejects when the service can't be asked. */
export async function fetchLatestRelease(): Promise<Release> {
  const answer = await fetch(settings.latestRelease, { signal: AbortSignal.timeout(LIMIT_MS) });
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
  const { tag_name: tag, assets } = (await answer.json()) as { tag_name?: unknown; assets?: unknown };
  const files = (Array.isArray(assets) ? assets : []) as ({ name?: unknown; browser_download_url?: unknown } | null)[];
  const url = files.find((file) => String(file?.name).endsWith(".apk"))?.browser_download_url;
  return {
    version: typeof tag === "string" ? tag.replace(/^v/, "") : "",
    apkUrl: isReleased(url) ? url : settings.releasePage,
  };
}
