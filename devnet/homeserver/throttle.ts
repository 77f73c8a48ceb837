/** Simulates a slow connection, or one that breaks off. */
export interface Throttling {
  bytesPerSecond?: number;
  /** The number of bytes after which the connection breaks. */
  cutAfter?: number;
}

const PIECE = 16 * 1024;
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms).unref());

/** Yields the data in small pieces and at the given speed, and ends early when the connection breaks. */
export async function* throttle(
  chunks: AsyncIterable<Buffer> | Iterable<Buffer>,
  { bytesPerSecond, cutAfter = Infinity }: Throttling,
): AsyncGenerator<Buffer> {
  let total = 0;
  for await (const chunk of chunks)
    for (let start = 0; start < chunk.length; start += PIECE) {
      const piece = chunk.subarray(start, start + PIECE);
      total += piece.length;
      if (total > cutAfter) return;
      if (bytesPerSecond) await pause((piece.length / bytesPerSecond) * 1000);
      yield piece;
    }
}
