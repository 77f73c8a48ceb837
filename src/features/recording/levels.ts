const SAMPLE_INTERVAL_MS = 50;
const MAX_LEVELS = 50;

/** Measures the volume of a stream. The returned function stops it and returns at most 50 levels from 0 to 1. */
export function followLevels(stream: MediaStream): () => number[] {
  const context = new AudioContext();
  const analyser = new AnalyserNode(context, { fftSize: 256 });
  context.createMediaStreamSource(stream).connect(analyser);
  const frequencies = new Uint8Array(analyser.frequencyBinCount);
  const levels: number[] = [];
  const timer = setInterval(() => {
    analyser.getByteFrequencyData(frequencies);
    const squares = frequencies.reduce((sum, value) => sum + value * value, 0);
    levels.push(Math.sqrt(squares / frequencies.length) / 255);
  }, SAMPLE_INTERVAL_MS);
  return () => {
    clearInterval(timer);
    void context.close();
    return reduceLevels(levels);
  };
}

/** Averages the levels of each part. */
function reduceLevels(levels: readonly number[]): number[] {
  if (levels.length <= MAX_LEVELS) return levels.map(round);
  return Array.from({ length: MAX_LEVELS }, (_, i) => {
    const part = levels.slice((i * levels.length) / MAX_LEVELS, ((i + 1) * levels.length) / MAX_LEVELS);
    return round(part.reduce((sum, level) => sum + level, 0) / part.length);
  });
}

const round = (level: number) => Number(level.toPrecision(3));
