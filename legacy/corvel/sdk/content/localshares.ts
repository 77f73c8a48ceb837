/** Posts that are saved on this device, to be read and seen without a network. */
import type { hShare } from "../../../display/index";
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import type { Platform } from "../../platform";
import { desktopPlace } from "./localshares/desktop";
import { phonePlace } from "./localshares/phone";
import type { SavedShare, SavedVideo, SaveOptions, StoredShare } from "./localshares/types";
import { webPlace } from "./localshares/web";
import { serverRecords } from "./videos/services";

const newTable = <T>() => Object.create(null) as Record<string, T>;

export class LocalShares {
  readonly #platform: Platform;
  readonly #places = { desktop: desktopPlace(this), phone: phonePlace(this), web: webPlace(this) };
  storage = newTable<SavedShare>();
  /** By post: true while it is being saved. */
  readonly saving = newTable<boolean>();
  /** By post: the resolution of a video whose download waits to go on. */
  readonly paused = newTable<number | string | undefined>();
  readonly key: "desktop" | "phone" | "web" = desktopIpc ? "desktop" : "cordova" in globalThis ? "phone" : "web";
  readonly delete = {
    desktop: this.#places.desktop.delete,
    phone: this.#places.phone.delete,
    web: this.#places.web.delete,
  };

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** Never fails: what can't be read is left out. */
  init = async (): Promise<void> => {
    try {
      this.#keep(await this.#places[this.key].getall());
    } catch (error) {
      console.warn("[corvel] saved posts not loaded:", error);
    }
  };

  initclbk = (done?: () => void): void => void this.init().then(done);

  #keep(saved: SavedShare[]): void {
    for (const record of saved) {
      this.addtostorage(record);
      for (const { infos } of Object.values(record.videos ?? {}))
        if (infos?.videoDetails?.uuid) serverRecords()[infos.videoDetails.uuid] = infos.videoDetails;
    }
    this.tellAuthors(saved);
  }

  /** The client SDK forgets people with each account, and there may be no network to load them. */
  tellAuthors = (saved: SavedShare[]): void => {
    const authors = saved.flatMap(({ share }) => (share.user?.adr ? { ...share.user, address: share.user.adr } : []));
    this.#platform.app.hsdk.userInfo.insertFromResponseSmall(authors as any[]); // exports are read like answers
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
    const place = this.#places[this.key];
    try {
      options.before?.(post);
      await this.#write(post, user.export(), options);
      this.#keep([await place.get(txid)]);
      delete this.paused[txid];
    } catch (reason) {
      if (reason === "paused") this.paused[txid] = options.resolutionId;
      // half of it would count as saved after the next start, but what was loaded before this attempt stays
      else if (!isResumed)
        await place.undo?.(txid).catch((error) => console.warn("[corvel] leftovers of a post:", error));
      throw reason;
    } finally {
      this.saving[txid] = false;
      options.after?.(post);
    }
  };

  async #write(post: hShare, user: object, options: SaveOptions): Promise<void> {
    const place = this.#places[this.key];
    const comment = this.#platform.app.hsdk.comment.get(post.lastComment);
    const share = { ...post.export(), ...(comment && { lastComment: comment.export() }) };
    const stored: StoredShare = { id: post.txid, share, user, timestamp: new Date() };
    const folder = await place.write(stored);
    if (options.doNotSaveMedia) return;
    if (post.itisvideo()) {
      const { data } = this.#platform.sdk.videos.storage[post.url] ?? {};
      if ((await place.writeVideo?.(folder, post.txid, data, options)) === false) throw "paused";
    } else if (post.images.length && place.writePictures) {
      stored.share.i = await place.writePictures(folder, post.images);
      await place.write(stored).catch((error: unknown) => console.warn("[corvel] pictures not saved:", error));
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

  /** Of each saved post. */
  #videos = (): SavedVideo[][] => Object.values(this.storage).map(({ videos }) => Object.values(videos ?? {}));

  getVideo = (id: string): SavedVideo | undefined =>
    this.#videos()
      .flat()
      .find((video) => video.id === id);

  /** Those that the desktop shell's player can show. */
  getAllVideos = (): SavedVideo[] =>
    this.#videos().flatMap((videos) => videos.find((video) => isPlayable(video) && video.infos!.masterSwarmId) ?? []);

  getByMasterSwarmId = (id: string): SavedVideo | undefined =>
    this.#videos()
      .flat()
      .find((video) => isPlayable(video) && video.infos!.masterSwarmId === id);

  getTotalSize = (): number =>
    this.#videos()
      .flat()
      .reduce((sum, { size = 0 }) => sum + size, 0);

  getSegment = (directory: string, name: string) => this.#places.desktop.getSegment(directory, name);
  videoDlProgress = (id: string) => this.#places.desktop.videoDlProgress(id);
  setVideoDlStatus = (id: string, status: unknown) => this.#places.desktop.setVideoDlStatus(id, status);
}

const isPlayable = ({ infos }: SavedVideo): boolean => Boolean(infos?.videoDetails && infos.segments && infos.dir);
