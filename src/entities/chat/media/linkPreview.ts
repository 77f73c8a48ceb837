import type { MatrixClientService } from "#entities/chat/matrix/index";
import type { LinkPreview } from "#entities/chat/types";

const MAX_DESCRIPTION_LENGTH = 200;

const previews = new Map<string, Promise<LinkPreview | null>>();

type Service = Pick<MatrixClientService, "getUrlPreview">;

/** Asks the home server for the preview of a web page. Null if there is none. The answer is kept until the page is closed. */
export function fetchPreview(service: Service, url: string): Promise<LinkPreview | null> {
  const known = previews.get(url);
  if (known) return known;
  const preview = requestPreview(service, url);
  previews.set(url, preview);
  preview.catch(() => previews.delete(url));
  return preview;
}

async function requestPreview(service: Service, url: string): Promise<LinkPreview | null> {
  const found = await service.getUrlPreview(url);
  if (!found?.title && !found?.description && !found?.siteName) return null;
  return { url, ...found, description: found.description?.slice(0, MAX_DESCRIPTION_LENGTH) };
}
