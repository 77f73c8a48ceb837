/** Previews of web pages. The platform's proxy loads them, so that the pages don't learn the user's IP address. */
import { superXSS } from "../../../lib/index";
import type { Platform } from "../../platform";

export type Preview = Record<string, any>;

const DEFAULT_PATH = "urlPreview";
const URL_FIELD = /(?:^|[:_])(?:url|image|video|audio|src)$/;

const withoutMarkup = (value: unknown) => (typeof value === "string" ? superXSS(value, { whiteList: {} }) : value);

/** Returns the absolute URL, or undefined if it isn't an HTTP address. */
const toWebUrl = (url: string, page: string): string | undefined =>
  [url, url && URL.parse(url, page)?.href].find((absolute) => /^https?:\/\//i.test(absolute ?? ""));

/** Removes markup and unsafe URLs from a page's data. Of several values for a field, the first one is used. */
function clean(fields: object, link: string): Preview {
  const texts = Object.entries(fields).flatMap(([name, values]): [string, unknown][] => {
    const [value] = [values].flat();
    if (name === "application" || typeof value === "object") return []; // only the platform may set `application`
    const safeValue = URL_FIELD.test(name) ? toWebUrl(String(value), link) : value;
    return safeValue === undefined ? [] : [[name, withoutMarkup(safeValue)]];
  });
  return Object.fromEntries(texts);
}

export class LinkPreviews {
  readonly #platform: Platform;
  storage = new Map<string, Preview>();
  readonly failed = new Set<string>();
  readonly loading = new Map<string, Promise<Preview | undefined>>();

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => this.storage.clear();

  /** Returns undefined if there is no preview. The link is not requested again then. */
  getnew = (link: string, path = DEFAULT_PATH): Promise<Preview | undefined> => {
    const key = path === DEFAULT_PATH ? link : `${path} ${link}`;
    const loading = this.loading.get(key);
    if (loading) return loading;
    if (this.failed.has(key)) return Promise.resolve(undefined);
    const cached = this.storage.get(key);
    if (cached) return Promise.resolve(cached);

    const request = this.#load(link, path)
      .then((preview) => {
        this.storage.set(key, preview);
        return preview;
      })
      .catch((error: unknown) => {
        console.warn("[corvel] no preview:", error);
        this.failed.add(key);
        return undefined;
      })
      .finally(() => this.loading.delete(key));
    this.loading.set(key, request);
    return request;
  };

  get = (link: string, done: (preview: Preview | null) => void, path?: string): void =>
    void this.getnew(link, path).then((preview) => done(preview ?? null));

  async #load(link: string, path: string): Promise<Preview> {
    const { api, apps } = this.#platform.app;
    const application = apps?.isApplicationLink(link);
    const found = application && (await apps!.get.applicationAny(application));
    if (found) {
      const meta = Object.entries(found.meta).map(([name, value]) => [name, withoutMarkup(value)]); // not trusted
      return { ...Object.fromEntries(meta), application: found.application, url: application.url };
    }
    const { og, video } = await api.fetch(path, { url: link });
    if (!og) throw new Error(`no data for ${link}`);
    return video ? { ...clean(og, link), video: clean(video, link) } : clean(og, link);
  }
}
