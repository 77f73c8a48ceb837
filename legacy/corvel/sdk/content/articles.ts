/** The signed-in user's drafts of articles, and their conversion to and from posts. */
import { Share } from "#entities/platform/records/index";
import { edjsHTMLCnt } from "../../../article/index";
import type { Article } from "../../../article/types";
import { makeid } from "../../../lib/index";
import { sitemessage } from "../../../toolkit/index";
import type { Platform } from "../../platform";
import { mergeDocuments } from "../../threeWayMerge";
import { readStored, writeStored } from "../../localStorage";
import { getImages, getVideos, lightVideo } from "./articles/html";
import { hasBlocks, type ArticleDraft, type OldContent } from "./articles/types";
import { createUploads } from "./articles/uploads";

const STORAGE_FULL = "Your draft can't be stored on this device. Publish it, or make its pictures smaller";
const STORAGE_FULL_RU = "Черновик не помещается на этом устройстве. Опубликуйте его или уменьшите картинки";

export class Articles {
  readonly #platform: Platform;
  /** The editor changes this list in place and then calls `save`. */
  storage: ArticleDraft[] = [];
  #isStored = true;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => void (this.storage = []);

  #me = (): string | null => this.#platform.app.user.address.value;

  init = (done?: () => void): void => {
    this.storage = this.load();
    done?.();
  };

  load = (): ArticleDraft[] => (this.#me() ? readStored<ArticleDraft[]>(`${this.#me()}articles`, []) : []);

  save = (): void => {
    if (!this.#me()) return;
    try {
      writeStored(`${this.#me()}articles`, this.storage, mergeDocuments);
      this.#isStored = true;
    } catch (error) {
      console.error("[corvel] drafts not stored:", error);
      if (this.#isStored) sitemessage(this.#platform.app.localization.key === "ru" ? STORAGE_FULL_RU : STORAGE_FULL);
      this.#isStored = false;
    }
  };

  getlist = (): ArticleDraft[] => this.storage.filter(hasBlocks);
  findlastdraft = (): ArticleDraft | undefined => this.getlist().find(({ txid }) => !txid);
  getbyid = (id: string): ArticleDraft | undefined => this.storage.find((draft) => draft.id === id);
  deletebyid = (id: string): void => {
    this.storage.splice(0, this.storage.length, ...this.storage.filter((draft) => draft.id !== id));
    this.save();
  };

  itisdraft = ({ editing, caption, content }: ArticleDraft): boolean =>
    !editing && Boolean(caption.value) && Boolean((content as Article | undefined)?.blocks?.length);

  empty = (id?: string | null, version = 1): ArticleDraft => ({
    id: id || makeid(),
    caption: { value: "" },
    images: [],
    tags: [],
    u: "",
    version,
    cover: "",
    visibility: 0,
    language: this.#platform.app.localization.key,
  });

  /** A copy without properties that a block's type doesn't have. */
  #cleanCopy = (article: Article): Article => edjsHTMLCnt(null)().apply(structuredClone(article));

  fromshare = (post: Share): ArticleDraft => ({
    ...this.empty(null, 2),
    visibility: String(post.settings.f || 0),
    caption: { value: post.caption.v },
    tags: [...post.tags.v],
    language: post.language.v,
    time: (post as { time?: unknown }).time,
    cover: post.images.v[0],
    editing: post.aliasid,
    shash: post.shash(),
    content: this.#cleanCopy(post.message.v as Article),
  });

  copy = ({ id, u, caption, images, content }: ArticleDraft): ArticleDraft => ({
    ...this.empty(id),
    u,
    caption: { value: caption.value },
    images: [...images],
    content: structuredClone(content),
  });

  /** Creates the record that publishes the draft. */
  share = (draft: ArticleDraft): Share => {
    const { blocks, version } = this.#cleanCopy(draft.content as Article);
    const post = new Share(draft.language || this.#platform.app.localization.key);
    post.tags.set([...draft.tags]);
    post.caption.set(draft.caption.value);
    post.message.set({ blocks, version });
    Object.assign(post.settings, { v: "a", version: draft.version, f: String(draft.visibility || 0) });
    post.images.set([draft.cover || ""]);
    if (draft.editing) post.aliasid = draft.editing;
    return Object.assign(post, { address: this.#me() });
  };

  getImages = getImages;
  getVideos = getVideos;
  lightVideo = lightVideo;
  /** The HTML of an article of the first editor. */
  echo = ({ content }: ArticleDraft): string =>
    Object.values((content ?? {}) as OldContent)
      .map(({ value }) => value)
      .join("");

  readonly uploadresource = createUploads(() => this.#platform.app);
  uploadresources = async (draft: ArticleDraft): Promise<void> => {
    await this.uploadresource.art(draft);
    await this.uploadresource.content(draft.content as Article);
  };
}
