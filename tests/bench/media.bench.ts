import { it } from "vitest";
import { measureWaveform } from "#features/playback/waveform";
import { sleep } from "#shared/lib/async/timeout";
import { generateVideoPoster } from "#shared/lib/media/videoPoster";
import { longestTask, withinBound } from "./measure";

const BOUND_MS = 50;

async function recordVideo(): Promise<string> {
  const canvas = Object.assign(document.createElement("canvas"), { width: 1920, height: 1080 });
  const context = canvas.getContext("2d")!;
  const recorder = new MediaRecorder(canvas.captureStream(20), { mimeType: "video/webm" });
  const parts: Blob[] = [];
  recorder.ondataavailable = ({ data }) => parts.push(data);
  const end = new Promise((resolve) => (recorder.onstop = resolve));
  recorder.start(500);
  for (let i = 0; new Blob(parts).size < 10_000; i++) {
    context.fillStyle = `hsl(${i * 18} 80% 50%)`;
    context.fillRect(i, i, canvas.width, canvas.height);
    await sleep(50);
  }
  recorder.stop();
  await end;
  return URL.createObjectURL(new Blob(parts));
}

/** Creates a sound of five minutes, the longest for which a waveform is measured. */
function longSound(): string {
  const rate = 48_000;
  const samples = Int16Array.from({ length: 300 * rate }, (_, i) => Math.sin(i / 20) * 20_000);
  const head = new DataView(new ArrayBuffer(44));
  const texts = { 0: "RIFF", 8: "WAVE", 12: "fmt ", 36: "data" };
  for (const [at, text] of Object.entries(texts))
    for (const [i, letter] of [...text].entries()) head.setUint8(Number(at) + i, letter.charCodeAt(0));
  const numbers = { 4: 36 + samples.byteLength, 16: 16, 24: rate, 28: rate * 2, 40: samples.byteLength };
  for (const [at, number] of Object.entries(numbers)) head.setUint32(Number(at), number, true);
  const shorts = { 20: 1, 22: 1, 32: 2, 34: 16 };
  for (const [at, number] of Object.entries(shorts)) head.setUint16(Number(at), number, true);
  return URL.createObjectURL(new Blob([head, samples], { type: "audio/wav" }));
}

it("video posters and waveforms, which must not block typing", async (context) => {
  const [video, sound] = [await recordVideo(), longSound()];
  let poster: string | undefined;
  const posterTask = await longestTask(async () => (poster = await generateVideoPoster(video)));
  withinBound(context, "longest task for a video's poster", poster ? posterTask : Infinity, BOUND_MS);
  let bars: number[] | undefined;
  const barsTask = await longestTask(async () => (bars = await measureWaveform(sound, 300)));
  withinBound(context, "longest task for the waveform of five minutes", bars ? barsTask : Infinity, BOUND_MS);
});
