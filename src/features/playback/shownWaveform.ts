/** The sound of a message as a row of bars. */
import { runInSlices } from "#shared/lib/async/eventLoop";

const BARS = 40;
const UNKNOWN = 0.15;
const LEAST = 0.08;

/** As many levels from 0 to 1 as there are bars, whatever the source has; the loudest is 1. */
export function barsOf(waveform: readonly number[]): number[] {
  const levels = Array.from({ length: BARS }, (_, i) => waveform[Math.floor((i / BARS) * waveform.length)] ?? UNKNOWN);
  if (!waveform.length) return levels;
  const loudest = Math.max(...levels, 0.01);
  return levels.map((level) => Math.max(level / loudest, LEAST));
}

/** Decoded, sound takes a hundred times the memory of its file. */
const MAX_SECONDS = 5 * 60;
const BUCKETS = 50;

/** For messages that were sent without one. Nothing when it can't be had. */
export async function measureWaveform(url: string, seconds: number): Promise<number[] | undefined> {
  if (seconds > MAX_SECONDS) return undefined;
  try {
    const file = await (await fetch(url)).arrayBuffer();
    const coarse = new OfflineAudioContext(1, 1, 8000);
    const samples = (await coarse.decodeAudioData(file)).getChannelData(0);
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
