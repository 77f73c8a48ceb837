/** The sounds of a call: the caller's ringback, the ringing of an incoming call, and the tone at the end. */
const VOLUME = 0.15;
const END_VOLUME = 0.1;

let context: AudioContext | undefined;
let cadence: ReturnType<typeof setInterval> | undefined;
const sounding = new Set<OscillatorNode>();

function play(frequencies: number[], ms: number, volume = VOLUME): void {
  silence(); // before the first click, a browser defers all tones and would play them at once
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
