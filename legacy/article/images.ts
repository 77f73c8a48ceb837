import { currentImageUrl } from "#shared/lib/media/imageUrl";
import { checkIfAllowedImageApply } from "../lib/links";
import { escapeHtml } from "./clean";
import type { Block, BlockData } from "./types";

const page = globalThis as { project_config?: { archivedPeertubeServers?: string[] } };

/** The address that a picture has now, since some hosts have moved. Published under this name. */
export const replaceArchiveInImage = (address?: string | null): string =>
  address ? currentImageUrl(address, page.project_config?.archivedPeertubeServers ?? []) : "";

export type ImageExtractor = (block: Block) => string[];

/** The picture's URL, escaped for HTML. Empty if its host is not allowed. */
export const safeImageUrl = ({ file }: BlockData): string =>
  escapeHtml(checkIfAllowedImageApply(replaceArchiveInImage(file?.url ?? file)));

/** Some clients have stored percent-encoded URLs. */
function tryDecode(text = ""): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

export const imageExtractors: Record<string, ImageExtractor> = {
  image: ({ data }) => {
    const url = safeImageUrl({ file: tryDecode(data.file?.url ?? data.file) });
    return url ? [url] : [];
  },
  carousel: ({ data }) => (data as unknown as { url: string }[]).map(({ url }) => escapeHtml(tryDecode(url))),
};
