/** Measures the sound and picture that a call receives, and counts the microphones and cameras in use. */
import { useCallStore } from "#features/calls/index";

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** The highest volume within two seconds, from 0 to 1. The fake microphone beeps once a second. */
export async function loudness(): Promise<number> {
  const stream = useCallStore().remoteStream;
  if (!stream?.getAudioTracks().length) return 0;
  const element = new Audio(); // without an element, browsers don't decode the stream
  element.srcObject = stream;
  await element.play();
  const context = new AudioContext();
  const analyser = context.createAnalyser();
  context.createMediaStreamSource(stream).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  let loudest = 0;
  for (const end = performance.now() + 2000; performance.now() < end; await sleep(20)) {
    analyser.getFloatTimeDomainData(samples);
    loudest = Math.max(loudest, ...samples.map(Math.abs));
  }
  await context.close();
  element.srcObject = null;
  return loudest;
}

/** The brightness of the received picture, from 0 to 255. */
export async function brightness(): Promise<number> {
  const stream = useCallStore().remoteStream;
  if (!stream?.getVideoTracks().length) return 0;
  const video = document.createElement("video");
  video.muted = true;
  video.srcObject = stream;
  await Promise.race([video.play(), sleep(2000)]); // a camera that is off sends nothing to play
  const canvas = new OffscreenCanvas(8, 8).getContext("2d")!;
  canvas.drawImage(video, 0, 0, 8, 8);
  video.srcObject = null;
  const points = canvas.getImageData(0, 0, 8, 8).data.filter((_, i) => i % 4 < 3);
  return points.reduce((sum, value) => sum + value) / points.length;
}

const captured: MediaStreamTrack[] = [];
const remember = (stream: MediaStream) => {
  captured.push(...stream.getTracks());
  return stream;
};
const { getUserMedia } = MediaDevices.prototype;
const { clone } = MediaStream.prototype;
/** How often the browser was asked for a microphone or camera. */
let asked = 0;
MediaDevices.prototype.getUserMedia = async function (wish) {
  asked++;
  if (globalThis.refusesDevices) throw new DOMException("Permission denied", "NotAllowedError");
  if (globalThis.busyDevice && JSON.stringify(wish).includes(globalThis.busyDevice))
    throw new DOMException("In use", "NotReadableError");
  return remember(await getUserMedia.call(this, wish));
};
MediaStream.prototype.clone = function () {
  return remember(clone.call(this));
};
declare global {
  var refusesDevices: boolean | undefined;
  /** The id of a device that another application is using. */
  var busyDevice: string | undefined;
}

/** The number of running microphones and cameras, and of requests for one. */
export const captures = () => ({ running: captured.filter(({ readyState }) => readyState === "live").length, asked });
