/** The format of saved posts, and the interface of the storages: the desktop shell, a phone's files, and the browser. */
import type { ServerRecord, VideoInformation } from "../videos/services";

export interface StoredShare {
  id: string;
  /** As exported by the client SDK. */
  share: { txid?: string; u?: string; i?: string[] } & Record<string, any>;
  /** The author, exported in the same way. */
  user: { adr?: string } & Record<string, any>;
  timestamp: Date | string;
}

export interface SavedVideo {
  /** The id on the video's server. */
  id: string;
  infos?: {
    /** The address of a picture. */
    thumbnail?: string;
    videoDetails?: ServerRecord;
    /** Set by the desktop shell, for its player. */
    masterSwarmId?: string;
    segments?: object;
    dir?: string;
  };
  size?: number;
  /** The video file. */
  video?: object;
}

export interface SavedShare {
  id?: string;
  share: StoredShare;
  videos?: Record<string, SavedVideo>;
}

export interface SaveOptions {
  before?(post: object): void;
  /** Called at the end, also after an error. */
  after?(post: object): void;
  progress?(kind: "video", percent: number): void;
  resolutionId?: number | string;
  doNotSaveMedia?: boolean;
}

/** The error code when saved posts fill the storage. */
export const STORAGE_FULL = "savedPostsFull";

export interface ShareStorage {
  /** Returns the shell's handle of the post's folder. */
  write(stored: StoredShare): Promise<any>;
  /** Returns false if the download was paused. */
  writeVideo?(folder: any, id: string, video: VideoInformation | undefined, options: SaveOptions): Promise<boolean>;
  /** Returns the addresses or data URLs under which the pictures are stored. */
  writePictures?(folder: any, urls: string[]): Promise<string[]>;
  get(id: string): Promise<SavedShare>;
  /** Leaves out posts that can't be read. */
  getall(): Promise<SavedShare[]>;
  delete(id: string): Promise<void>;
  /** Removes the files of a failed attempt. The browser's storage doesn't need it, since it writes a post at once. */
  undo?(id: string): Promise<void>;
}
