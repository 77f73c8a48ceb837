import { getMatrixClientService } from "#entities/chat/matrix/index";
import type { LinkPreview } from "#entities/chat/types";

const DESCRIPTION_LIMIT = 200;

const previews = new Map<string, Promise<LinkPreview | null>>();

/** What the home server finds at a web address, or null when there is nothing to show. Each address is asked for once. */
export function fetchPreview(url: string): Promise<LinkPreview | null> {
  let preview = previews.get(url);
  if (!preview) previews.set(url, (preview = lookUp(url)));
  return preview;
}

async function lookUp(url: string): Promise<LinkPreview | null> {
  const found = await getMatrixClientService().getUrlPreview(url);
  if (!found?.title && !found?.description && !found?.siteName) return null;
  return { url, ...found, description: found.description?.slice(0, DESCRIPTION_LIMIT) };
}
