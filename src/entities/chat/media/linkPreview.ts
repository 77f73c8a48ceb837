import type { MatrixClientService } from "#entities/chat/matrix/index";
import type { LinkPreview } from "#entities/chat/types";

const DESCRIPTION_LIMIT = 200;

const previews = new Map<string, Promise<LinkPreview | null>>();

type Service = Pick<MatrixClientService, "getUrlPreview">;

/** What the home server finds at a web address, or null when there is nothing to show. It has to answer once only. */
export function fetchPreview(service: Service, url: string): Promise<LinkPreview | null> {
  const known = previews.get(url);
  if (known) return known;
  const preview = lookUp(service, url);
  previews.set(url, preview);
  preview.catch(() => previews.delete(url));
  return preview;
}

async function lookUp(service: Service, url: string): Promise<LinkPreview | null> {
  const found = await service.getUrlPreview(url);
  if (!found?.title && !found?.description && !found?.siteName) return null;
  return { url, ...found, description: found.description?.slice(0, DESCRIPTION_LIMIT) };
}
