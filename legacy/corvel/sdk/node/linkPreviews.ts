/** What a page says of itself, by way of the platform's proxy, so that the page doesn't learn who reads about it. */
import { superXSS } from "../../../lib/index";
import type { Platform } from "../../platform";

export type Preview = Record<string, any>;

const PATH = "urlPreview";
const ADDRESS = /(?:^|[:_])(?:url|image|video|audio|src)$/;

const withoutMarkup = (value: unknown) => (typeof value === "string" ? superXSS(value, { whiteList: {} }) : value);

/** In full, if it leads to the web. */
const webAddress = (address: string, page: string): string | undefined =>
  [address, address && URL.parse(address, page)?.href].find((full) => /^https?:\/\//i.test(full ?? ""));

/** Without any markup, of each kind the first. A foreign page may name no other scheme for what is loaded or opened. */
function clean(fields: object, link: string): Preview {
  const texts = Object.entries(fields).flatMap(([name, given]): [string, unknown][] => {
    const [value] = [given].flat();
    if (name === "application" || typeof value === "object") return []; // only the platform tells of applications
    const told = ADDRESS.test(name) ? webAddress(String(value), link) : value;
    return told === undefined ? [] : [[name, withoutMarkup(told)]];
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

  /** Never fails. A link without a preview is not asked for again. */
  getnew = (link: string, path = PATH): Promise<Preview | undefined> => {
    const key = path === PATH ? link : `${path} ${link}`;
    const loading = this.loading.get(key);
    if (loading) return loading;
    if (this.failed.has(key)) return Promise.resolve(undefined);
    const known = this.storage.get(key);
    if (known) return Promise.resolve(known);

    const asked = this.#load(link, path)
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
    this.loading.set(key, asked);
    return asked;
  };

  get = (link: string, done: (preview: Preview | null) => void, path?: string): void =>
    void this.getnew(link, path).then((preview) => done(preview ?? null));

  async #load(link: string, path: string): Promise<Preview> {
    const { api, apps } = this.#platform.app;
    const application = apps?.isApplicationLink(link);
    const found = application && (await apps!.get.applicationAny(application));
    if (found) {
      const meta = Object.entries(found.meta).map(([name, value]) => [name, withoutMarkup(value)]); // strangers write it
      return { ...Object.fromEntries(meta), application: found.application, url: application.url };
    }
    const { og, video } = await api.fetch(path, { url: link });
    if (!og) throw new Error(`nothing is known of ${link}`);
    return video ? { ...clean(og, link), video: clean(video, link) } : clean(og, link);
  }
}
