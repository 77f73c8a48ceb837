/** What is kept of a saved post, and what each place to keep it must be able to do. */
import type { ServerRecord, VideoInformation } from "../videos/services";

export interface StoredShare {
  id: string;
  /** As the client SDK exports it. */
  share: { txid?: string; u?: string; i?: string[] } & Record<string, any>;
  /** The author, likewise. */
  user: { adr?: string } & Record<string, any>;
  timestamp: Date | string;
}

export interface SavedVideo {
  /** On its server. */
  id: string;
  infos?: {
    /** A picture. */
    thumbnail?: string;
    videoDetails?: ServerRecord;
    /** From the desktop shell, for its player. */
    masterSwarmId?: string;
    segments?: object;
    dir?: string;
  };
  size?: number;
  /** The file. */
  video?: object;
}

export interface SavedShare {
  id?: string;
  share: StoredShare;
  videos?: Record<string, SavedVideo>;
}

export interface SaveOptions {
  before?(post: object): void;
  /** Also when it has failed. */
  after?(post: object): void;
  progress?(kind: "video", percent: number): void;
  resolutionId?: number | string;
  doNotSaveMedia?: boolean;
}

/** Why a post was not saved: those saved before fill the storage. */
export const NO_ROOM = "savedPostsFull";

export interface Place {
  /** Gives the shell's handle of the post's folder. */
  write(stored: StoredShare): Promise<any>;
  /** False when the download was paused. */
  writeVideo?(folder: any, id: string, video: VideoInformation | undefined, options: SaveOptions): Promise<boolean>;
  /** Gives what stands for each of the pictures. */
  writePictures?(folder: any, addresses: string[]): Promise<string[]>;
  get(id: string): Promise<SavedShare>;
  /** Leaves out what can't be read. */
  getall(): Promise<SavedShare[]>;
  delete(id: string): Promise<void>;
  /** Removes what an attempt has left that failed half-way. A browser writes at one stroke, and other tabs write there too. */
  undo?(id: string): Promise<void>;
}
