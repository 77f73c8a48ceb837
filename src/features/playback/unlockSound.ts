/**
 * iPhones allow sound only after the page has played some during a tap. Call this in the handler of the tap: it plays a
 * moment of silence, so that the next voice messages can start automatically.
 */
let context: AudioContext | undefined;

export function unlockSound(): void {
  if (context?.state === "running") return;
  try {
    if (!context || context.state === "closed") context = new AudioContext();
    const buffer = new AudioBuffer({ length: 1, sampleRate: 22050 });
    const silence = new AudioBufferSourceNode(context, { buffer });
    silence.connect(context.destination);
    silence.start();
    context.resume().catch(() => {}); // the next tap tries again
    console.info("[audio] AudioContext unlocked, state:", context.state);
  } catch (error) {
    console.warn("[audio] AudioContext unlock failed:", error);
  }
}
