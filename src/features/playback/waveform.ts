/** Computes the bars of a voice message's waveform. */
import { runInSlices } from "#shared/lib/async/eventLoop";

const BAR_COUNT = 40;
const DEFAULT_LEVEL = 0.15;
const MIN_LEVEL = 0.08;

/** Returns one level from 0 to 1 for each bar, scaled so that the loudest is 1. */
export function barsOf(waveform: readonly number[]): number[] {
  const levels = Array.from(
    { length: BAR_COUNT },
    (_, i) => waveform[Math.floor((i / BAR_COUNT) * waveform.length)] ?? DEFAULT_LEVEL,
  );
  if (!waveform.length) return levels;
  const loudest = Math.max(...levels, 0.01);
  return levels.map((level) => Math.max(level / loudest, MIN_LEVEL));
}

/** Longer recordings are not measured: decoded, they take a hundred times the memory of the file. */
const MAX_SECONDS = 5 * 60;
const BUCKETS = 50;

/** For messages that were sent without a waveform. Returns undefined if the recording can't be decoded. */
export async function measureWaveform(url: string, seconds: number): Promise<number[] | undefined> {
  if (seconds > MAX_SECONDS) return undefined;
  try {
    const file = await (await fetch(url)).arrayBuffer();
    const context = new OfflineAudioContext(1, 1, 8000);
    const samples = (await context.decodeAudioData(file)).getChannelData(0);
    const size = Math.floor(samples.length / BUCKETS);
    const levelOf = (i: number) => {
      const bucket = samples.subarray(i * size, (i + 1) * size);
      return bucket.reduce((sum, sample) => sum + Math.abs(sample), 0) / size;
    };
    return await Promise.all(Array.from({ length: BUCKETS }, (_, i) => runInSlices(() => levelOf(i))));
  } catch {
    return undefined;
  }
}
