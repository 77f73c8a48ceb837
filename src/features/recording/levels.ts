const EVERY_MS = 50;
const COUNT = 50;

/** Follows how loud a stream is. The returned function ends that, and gives 50 levels from 0 to 1 for all of it. */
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
  }, EVERY_MS);
  return () => {
    clearInterval(timer);
    void context.close();
    return reduceLevels(levels);
  };
}

/** The mean of each part, so that the whole keeps its shape. */
function reduceLevels(levels: readonly number[]): number[] {
  if (levels.length <= COUNT) return levels.map(round);
  return Array.from({ length: COUNT }, (_, i) => {
    const part = levels.slice((i * levels.length) / COUNT, ((i + 1) * levels.length) / COUNT);
    return round(part.reduce((sum, level) => sum + level, 0) / part.length);
  });
}

const round = (level: number) => Number(level.toPrecision(3));
