import { currentImageUrl } from "#shared/lib/media/imageUrl";
import { checkIfAllowedImageApply } from "../lib/links";
import { escapeHtml } from "./clean";
import type { Block, BlockData } from "./types";

const page = globalThis as { project_config?: { archivedPeertubeServers?: string[] } };

export const replaceArchiveInImage = (address?: string | null): string =>
  address ? currentImageUrl(address, page.project_config?.archivedPeertubeServers ?? []) : "";

export type ImageLister = (block: Block) => string[];

/** Ready to stand in HTML; empty when the picture may not be shown. */
export const imageAddress = ({ file }: BlockData): string =>
  escapeHtml(checkIfAllowedImageApply(replaceArchiveInImage(file?.url ?? file)));

/** Some clients have stored addresses in a URL's encoding. */
function trydecode(text = ""): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

export const imageListers: Record<string, ImageLister> = {
  image: ({ data }) => {
    const address = imageAddress({ file: trydecode(data.file?.url ?? data.file) });
    return address ? [address] : [];
  },
  carousel: ({ data }) => (data as unknown as { url: string }[]).map(({ url }) => escapeHtml(trydecode(url))),
};
