/** In the head of a WebM file: its length is 0. */
const NO_LENGTH = [0x44, 0x89, 0x88, 0, 0, 0, 0, 0, 0, 0, 0];
const HEAD_BYTES = 1024;

/** What a part of the file begins with. */
const CLUSTER = 0x1f43b675;
const TIME = 0xe7;
const BLOCK = 0xa31; // its size takes four bytes

const SOUND = 0x82; // the second track
const CAN_START_HERE = 0x80;

/**
 * Firefox records files that don't say how long they are, and that sound can start anywhere in them. Without the one,
 * Firefox itself can't move in a voice message; without the other, Chromium plays it once, since it finds no way back.
 * This adds both. Any other file stays as it is.
 */
export async function completeRecording(file: Blob, seconds: number): Promise<Blob> {
  if (!file.type.includes("webm")) return file;
  const head = new Uint8Array(await file.slice(0, HEAD_BYTES).arrayBuffer());
  const length = head.findIndex((_, i) => NO_LENGTH.every((byte, j) => head[i + j] === byte));
  if (length < 0) return file;

  const view = new DataView(await file.arrayBuffer());
  view.setFloat64(length + 3, seconds * 1000);
  const end = view.byteLength - 8;
  let at = length;
  while (at < end && view.getUint32(at) !== CLUSTER) at++;
  while (at < end) {
    const start = view.getUint32(at);
    if (start === CLUSTER) at += 12;
    else if (start >>> 24 === TIME) at += 2 + (view.getUint8(at + 1) & 0xf);
    else if (start >>> 20 === BLOCK) {
      if (view.getUint8(at + 5) === SOUND) view.setUint8(at + 8, CAN_START_HERE);
      at += 5 + (view.getUint32(at + 1) & 0xfffffff);
    } else break;
  }
  return new Blob([view], { type: file.type });
}
