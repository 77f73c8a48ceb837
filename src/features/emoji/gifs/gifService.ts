/** Searches GIFs at an external service. */
import { serverUrl, settings } from "#shared/config/settings";

export interface GifItem {
  id: string;
  title: string;
  /** A still picture. */
  previewUrl: string;
  animatedPreviewUrl: string;
  gifUrl: string;
  width: number;
  height: number;
}

export interface GifPage {
  gifs: GifItem[];
  /** Cursor of the next page, or empty after the last one. */
  next: string;
}

interface Rendition {
  url?: string;
  width?: number;
  height?: number;
}
type Size = "hd" | "md" | "sm" | "xs";
interface ServiceItem {
  id: unknown;
  title?: string;
  file: Partial<Record<Size, Partial<Record<"gif" | "jpg", Rendition | null>> | null>>;
}

const PAGE_SIZE = 24;
const DEFAULT_SIDE = 220;

export const hasGifs = (): boolean => !!(settings.gifService && settings.gifServiceKey);

export function toGifItem({ id, title = "", file }: ServiceItem): GifItem {
  const first = (format: "gif" | "jpg", sizes: Size[]) =>
    sizes.map((size) => file[size]?.[format]).find((rendition) => !!rendition);
  const small = first("gif", ["sm", "xs", "md"])?.url ?? "";
  const full = first("gif", ["md", "hd", "sm"]);
  return {
    id: String(id),
    title,
    previewUrl: first("jpg", ["sm", "xs", "md"])?.url ?? small,
    animatedPreviewUrl: small,
    gifUrl: full?.url ?? "",
    width: full?.width ?? DEFAULT_SIDE,
    height: full?.height ?? DEFAULT_SIDE,
  };
}

async function klipyRequest(endpoint: string, parameters: Record<string, string>): Promise<unknown> {
  const url = `${serverUrl(settings.gifService)}/api/v1/${settings.gifServiceKey}/gifs/${endpoint}`;
  const response = await fetch(`${url}?${new URLSearchParams(parameters)}`, { referrerPolicy: "no-referrer" });
  if (!response.ok) throw new Error(`KLIPY API error: ${response.status} ${response.statusText}`);
  return response.json();
}

async function readPage(endpoint: string, query: Record<string, string>, cursor: string): Promise<GifPage> {
  const page = Number.parseInt(cursor, 10) || 1;
  const response = await klipyRequest(endpoint, { ...query, per_page: `${PAGE_SIZE}`, page: `${page}` });
  const { data, has_next: hasNext } = (response as { data: { data: ServiceItem[]; has_next?: boolean } }).data;
  // an item without a full picture could not be sent
  return { gifs: data.map(toGifItem).filter(({ gifUrl }) => gifUrl), next: hasNext === true ? `${page + 1}` : "" };
}

/** Without a text, returns popular GIFs. */
export const findGifs = (text: string, cursor = ""): Promise<GifPage> =>
  text ? readPage("search", { q: text, rating: "pg-13" }, cursor) : readPage("trending", {}, cursor);
