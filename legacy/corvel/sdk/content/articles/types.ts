import type { Article } from "../../../../article/types";

/** Content of the first editor: an object or list of HTML parts. */
export type OldContent = Record<string, { value: string }>;

export interface ArticleDraft {
  id: string;
  caption: { value: string };
  images: string[];
  content?: Article | OldContent;
  tags: string[];
  /** Not used here, but kept for older pages. */
  u: string;
  /** 1 for the first editor, 2 or more for the one with blocks. */
  version: number;
  time?: unknown;
  /** A data URL until it is uploaded. */
  cover?: string;
  /** Who can read it: "0" everybody, "1" subscribers, "2" registered users, "3" paying subscribers. */
  visibility: string | number;
  language: string;
  /** The published article that this draft changes, and its hash. */
  editing?: string;
  shash?: string;
  /** Set once the draft is published. */
  txid?: string;
}

export const hasBlocks = ({ version }: ArticleDraft): boolean => Number(version) >= 2;
