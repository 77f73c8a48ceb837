import type { Article } from "../../../../article/types";

/** Of the first editor: pieces of HTML, in a list or a table. */
export type OldContent = Record<string, { value: string }>;

export interface ArticleDraft {
  id: string;
  caption: { value: string };
  images: string[];
  content?: Article | OldContent;
  tags: string[];
  u: string;
  /** 1 for the first editor, 2 and more for the one with blocks. */
  version: number;
  time?: unknown;
  /** A data URL until it is uploaded, then an address. */
  cover?: string;
  /** "0" everybody, "1" subscribers, "2" registered users, "3" paying ones. */
  visibility: string | number;
  language: string;
  /** The published article that this draft changes, and its hash. */
  editing?: string;
  shash?: string;
  /** Once it is published. */
  txid?: string;
}

export const isOfBlocks = ({ version }: ArticleDraft): boolean => Number(version) >= 2;
