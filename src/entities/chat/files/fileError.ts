/** Why there is nothing to show. */
export type FileErrorKind =
  | "network"
  /** The server does not have it (any more). */
  | "missing"
  /** The room's keys are not there yet. */
  | "keys"
  | "crypto"
  /** It is there and can be saved, but not shown: no picture that the browser knows, or one too large for its memory. */
  | "format"
  | "unknown";

export class FileError extends Error {
  override name = "FileError";

  constructor(
    readonly kind: FileErrorKind,
    message: string,
    options?: ErrorOptions & {
      /** Trying again is of no use. */
      isFinal?: boolean;
    },
  ) {
    super(message, options);
    this.isFinal = options?.isFinal ?? false;
  }

  readonly isFinal: boolean;
}
