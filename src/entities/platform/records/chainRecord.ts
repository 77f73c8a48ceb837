/**
 * The record that an action of the social network writes to the chain. The transaction contains its kind and the double
 * SHA-256 of `serialize()`. The export is sent to the node along with the transaction. The node builds the same text
 * from it, so both must match byte by byte, and all JSON in them is compact.
 */
export interface ChainRecord {
  /** The kind: its key in `kits.c` and in the queue's rules. */
  readonly type: string;
  /** Returns a short code if the record is invalid, else a falsy value. */
  validation(): string | false | null | undefined;
  /** The form for the node. With `true`, the form that the queue stores and `import` reads. */
  export(stored?: boolean): object;
  import(form: any): void; // from a node or from another version of the page, so fields may be missing
  /** Undefined for a plain transfer, which the node does not treat as a record. */
  serialize?(): string;
  /** The operation, for kinds that have several. */
  typeop?(): string;
  /** The kind as the node knows it, if that differs from the operation. */
  optstype?(): string;
  /** A further text in the payload. */
  opreturn?(): string;
  /** Truthy while a picture is still to be uploaded. */
  checkloaded?(): unknown;
  canSend?(app: unknown, callback: (may: boolean) => void): void;
  /** The form that views show. */
  alias?(txid?: string): object;
}
