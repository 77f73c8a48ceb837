/**
 * iPhones let a page sound only once a tap has made it do so. Called within the tap that starts a voice message: plays a
 * moment of silence, so that what starts later, as the next message does, is heard as well.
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
