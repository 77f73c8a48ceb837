/** What a caller and a called person hear while it rings, and when a call is over. */
const VOLUME = 0.15;
const END_VOLUME = 0.1;

let context: AudioContext | undefined;
let cadence: ReturnType<typeof setInterval> | undefined;
const sounding = new Set<OscillatorNode>();

function play(frequencies: number[], ms: number, volume = VOLUME): void {
  silence(); // a page that nobody has touched keeps its tones for later: all at once
  context ??= new AudioContext();
  context.resume().catch(() => {});
  const gain = new GainNode(context, { gain: volume });
  gain.connect(context.destination);
  for (const frequency of frequencies) {
    const tone = new OscillatorNode(context, { frequency });
    tone.connect(gain);
    tone.addEventListener("ended", () => sounding.delete(tone));
    tone.start();
    tone.stop(context.currentTime + ms / 1000);
    sounding.add(tone);
  }
}

function silence(): void {
  for (const tone of sounding) tone.disconnect();
  sounding.clear();
}

function repeat(ms: number, everyMs: number): void {
  stopTones();
  const ring = () => play([440, 480], ms);
  ring();
  cadence = setInterval(ring, everyMs);
}

export const startRingback = (): void => repeat(1000, 4000);
export const startIncomingRing = (): void => repeat(2000, 6000);
export const playEndTone = (): void => play([480], 300, END_VOLUME);

export function stopTones(): void {
  clearInterval(cadence);
  silence();
}
