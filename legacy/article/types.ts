/** The format of the older client's article editor. */
// The fields of a block depend on its type.
export type BlockData = Record<string, any>;

export interface Block {
  type: string;
  id?: string;
  data: BlockData;
}

export interface Article {
  blocks: Block[];
  [more: string]: unknown;
}

/** Can tell whether a link leads to the platform's site. */
export interface LinkChecker {
  thislink?(link: string): boolean;
}

export type Parser = (block: Block) => string;
