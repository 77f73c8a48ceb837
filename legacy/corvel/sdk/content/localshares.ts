/** Posts that are saved on this device for use without a network. */
import type { hShare } from "../../../display/index";
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import type { Platform } from "../../platform";
import { createDesktopStorage } from "./localshares/desktop";
import { createPhoneStorage } from "./localshares/phone";
import type { SavedShare, SavedVideo, SaveOptions, StoredShare } from "./localshares/types";
import { createWebStorage } from "./localshares/web";
import { serverRecords } from "./videos/services";

const newTable = <T>() => Object.create(null) as Record<string, T>;

export class LocalShares {
  readonly #platform: Platform;
  readonly #storages = {
    desktop: createDesktopStorage(this),
    phone: createPhoneStorage(this),
    web: createWebStorage(this),
  };
  storage = newTable<SavedShare>();
  /** True for a post that is being saved. */
  readonly saving = newTable<boolean>();
  /** The chosen resolution of videos whose download is paused, by post. */
  readonly paused = newTable<number | string | undefined>();
  readonly key: "desktop" | "phone" | "web" = desktopIpc ? "desktop" : "cordova" in globalThis ? "phone" : "web";
  readonly delete = {
    desktop: this.#storages.desktop.delete,
    phone: this.#storages.phone.delete,
    web: this.#storages.web.delete,
  };

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** Posts that can't be read are left out. */
  init = async (): Promise<void> => {
    try {
      this.#addSaved(await this.#storages[this.key].getall());
    } catch (error) {
      console.warn("[corvel] saved posts not loaded:", error);
    }
  };

  initclbk = (done?: () => void): void => void this.init().then(done);

  #addSaved(saved: SavedShare[]): void {
    for (const record of saved) {
      this.addtostorage(record);
      for (const { infos } of Object.values(record.videos ?? {}))
        if (infos?.videoDetails?.uuid) serverRecords()[infos.videoDetails.uuid] = infos.videoDetails;
    }
    this.loadAuthors(saved);
  }

  /** Makes the authors known to the client SDK, which may have no network to load them. It forgets them at each sign-out. */
  loadAuthors = (saved: SavedShare[]): void => {
    const authors = saved.flatMap(({ share }) => (share.user?.adr ? { ...share.user, address: share.user.adr } : []));
    this.#platform.app.hsdk.userInfo.insertFromResponseSmall(authors as any[]); // exported profiles have the same format
  };

  saveShare = async (post?: hShare | null, options: SaveOptions = {}): Promise<void> => {
    if (!post) throw "share";
    const { txid } = post;
    if (this.saving[txid]) throw "saving";
    if (this.storage[txid]) throw "Saved";
    const user = this.#platform.app.hsdk.userInfo.get(post.address);
    if (!user) throw "user";

    this.saving[txid] = true;
    const isResumed = txid in this.paused;
    const shareStorage = this.#storages[this.key];
    try {
      options.before?.(post);
      await this.#write(post, user.export(), options);
      this.#addSaved([await shareStorage.get(txid)]);
      delete this.paused[txid];
    } catch (reason) {
      if (reason === "paused") this.paused[txid] = options.resolutionId;
      // a partly saved post would count as saved after the next start; a paused download keeps its files
      else if (!isResumed)
        await shareStorage.undo?.(txid).catch((error) => console.warn("[corvel] leftovers of a post:", error));
      throw reason;
    } finally {
      this.saving[txid] = false;
      options.after?.(post);
    }
  };

  async #write(post: hShare, user: object, options: SaveOptions): Promise<void> {
    const shareStorage = this.#storages[this.key];
    const comment = this.#platform.app.hsdk.comment.get(post.lastComment);
    const share = { ...post.export(), ...(comment && { lastComment: comment.export() }) };
    const stored: StoredShare = { id: post.txid, share, user, timestamp: new Date() };
    const folder = await shareStorage.write(stored);
    if (options.doNotSaveMedia) return;
    if (post.itisvideo()) {
      const { data } = this.#platform.sdk.videos.storage[post.url] ?? {};
      if ((await shareStorage.writeVideo?.(folder, post.txid, data, options)) === false) throw "paused";
    } else if (post.images.length && shareStorage.writePictures) {
      stored.share.i = await shareStorage.writePictures(folder, post.images);
      await shareStorage.write(stored).catch((error: unknown) => console.warn("[corvel] pictures not saved:", error));
    }
  }

  deleteShare = (id: string): Promise<void> => this.delete[this.key](id);
  deleteAll = async (): Promise<void> => void (await Promise.all(this.getShareIds().map(this.deleteShare)));

  status = (id: string): "saved" | "paused" | "saving" | "cansave" => {
    if (this.storage[id]) return "saved";
    if (id in this.paused) return "paused";
    return this.saving[id] ? "saving" : "cansave";
  };

  getShare = (id: string): SavedShare | undefined => this.storage[id];
  getShareIds = (): string[] => Object.keys(this.storage);
  addtostorage = (saved: SavedShare): void => void (this.storage[saved.id ?? saved.share.share.txid!] = saved);
  clearfromstorage = (id: string): void => void delete this.storage[id];

  /** The videos of each saved post. */
  #videosByPost = (): SavedVideo[][] => Object.values(this.storage).map(({ videos }) => Object.values(videos ?? {}));

  getVideo = (id: string): SavedVideo | undefined =>
    this.#videosByPost()
      .flat()
      .find((video) => video.id === id);

  /** The videos that the desktop shell's player can show. */
  getAllVideos = (): SavedVideo[] =>
    this.#videosByPost().flatMap(
      (videos) => videos.find((video) => isPlayable(video) && video.infos!.masterSwarmId) ?? [],
    );

  getByMasterSwarmId = (id: string): SavedVideo | undefined =>
    this.#videosByPost()
      .flat()
      .find((video) => isPlayable(video) && video.infos!.masterSwarmId === id);

  getTotalSize = (): number =>
    this.#videosByPost()
      .flat()
      .reduce((sum, { size = 0 }) => sum + size, 0);

  getSegment = (directory: string, name: string) => this.#storages.desktop.getSegment(directory, name);
  videoDlProgress = (id: string) => this.#storages.desktop.videoDlProgress(id);
  setVideoDlStatus = (id: string, status: unknown) => this.#storages.desktop.setVideoDlStatus(id, status);
}

const isPlayable = ({ infos }: SavedVideo): boolean => Boolean(infos?.videoDetails && infos.segments && infos.dir);
