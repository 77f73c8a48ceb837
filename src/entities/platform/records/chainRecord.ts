/**
 * What one social action writes to the chain. The transaction carries the record's kind and the double SHA-256 of
 * `serialize()`; the export travels beside it to the node, which rebuilds the same text from it. The two must agree to
 * the byte, so all JSON in them is compact.
 */
export interface ChainRecord {
  /** The kind: its key in `kits.c` and in the queue's rules. */
  readonly type: string;
  /** A short code that says why the record may not be sent; a falsy answer lets it pass. */
  validation(): string | false | null | undefined;
  /** What the node gets; or, with `true`, what the queue stores and `import` reads back. */
  export(stored?: boolean): object;
  import(form: any): void; // of another version of the page, or of a node: each kind reads what it knows
  /** Absent for a plain transfer, which is no record for the node. */
  serialize?(): string;
  /** The operation, where one kind has several. */
  typeop?(): string;
  /** What the node is told of the kind, where that differs from the operation. */
  optstype?(): string;
  /** A further text in the payload. */
  opreturn?(): string;
  /** Truthy while a picture is not uploaded yet. */
  checkloaded?(): unknown;
  canSend?(app: unknown, callback: (may: boolean) => void): void;
  /** What views show. */
  alias?(txid?: string): object;
}
