/** An article as the older client's editor stores it. */
// What a block holds depends on its type, and may be of any kind.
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

/** The object that is asked whether a link leads into the platform's site. */
export interface LinkJudge {
  thislink?(link: string): boolean;
}

export type Parser = (block: Block) => string;
