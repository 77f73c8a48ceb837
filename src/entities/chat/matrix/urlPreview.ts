import { MatrixError } from "matrix-js-sdk";
import type { MatrixClientService } from "./clientService";
import type { UrlPreview } from "./types";

/** Null when the server finds nothing at the web address. Fails when the server can't be reached. */
export async function getUrlPreview(service: MatrixClientService, url: string): Promise<UrlPreview | null> {
  try {
    const fields = await service.runningClient.getUrlPreview(url.split("#", 1)[0], Date.now());
    const text = (name: string) => (typeof fields[name] === "string" ? fields[name] : undefined);
    const size = (name: string) => Number(fields[name]) || undefined;
    return {
      siteName: text("og:site_name"),
      title: text("og:title"),
      description: text("og:description"),
      imageUrl: service.mxcToHttp(text("og:image") ?? "") ?? undefined,
      imageWidth: size("og:image:width"),
      imageHeight: size("og:image:height"),
    };
  } catch (error) {
    if (!(error instanceof MatrixError) || error.isRateLimitError()) throw error;
    console.warn("[matrix-client] getUrlPreview error:", error);
    return null;
  }
}
