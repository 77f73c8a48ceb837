/** A bad line: bytes pass slowly, or until it is cut. */
export interface Line {
  bytesPerSecond?: number;
  /** Bytes after which the connection ends. */
  cutAfter?: number;
}

const PIECE = 16 * 1024;
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms).unref());

/** What passes over the line, piece by piece; less than all when it was cut. */
export async function* pass(
  chunks: AsyncIterable<Buffer> | Iterable<Buffer>,
  { bytesPerSecond, cutAfter = Infinity }: Line,
): AsyncGenerator<Buffer> {
  let passed = 0;
  for await (const chunk of chunks)
    for (let start = 0; start < chunk.length; start += PIECE) {
      const piece = chunk.subarray(start, start + PIECE);
      passed += piece.length;
      if (passed > cutAfter) return;
      if (bytesPerSecond) await pause((piece.length / bytesPerSecond) * 1000);
      yield piece;
    }
}
