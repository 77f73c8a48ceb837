/** Why a file can't be shown. */
export type FileErrorKind =
  | "network"
  /** The server does not have the file. */
  | "missing"
  /** Keys of the room have not arrived yet. */
  | "keys"
  | "crypto"
  /**
   * The file can be saved but not shown: the browser does not support its format, or the picture is too large for the memory.
   */
  | "format"
  | "unknown";

export class FileError extends Error {
  override name = "FileError";

  constructor(
    readonly kind: FileErrorKind,
    message: string,
    options?: ErrorOptions & {
      /** Whether a retry is useless. */
      isFinal?: boolean;
    },
  ) {
    super(message, options);
    this.isFinal = options?.isFinal ?? false;
  }

  readonly isFinal: boolean;
}
