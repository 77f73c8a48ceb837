/** The duration element in the header of a WebM file, with the value 0. */
const NO_DURATION = [0x44, 0x89, 0x88, 0, 0, 0, 0, 0, 0, 0, 0];
const HEADER_BYTES = 1024;

/** Ids of WebM elements. */
const CLUSTER = 0x1f43b675;
/** Its id and its size. The elements inside follow. */
const CLUSTER_HEAD_BYTES = 12;
const TIMECODE = 0xe7;
const SIMPLE_BLOCK = 0xa31; // with a size of four bytes

const AUDIO_TRACK = 0x82; // the second track
const KEYFRAME = 0x80;

/**
 * Adds the duration and the key frames of the sound, which Firefox leaves out of its WebM recordings. Without a duration, Firefox
 * can't seek in a voice message. Without key frames, Chromium can't play it a second time. Other files are returned unchanged.
 */
export async function completeRecording(file: Blob, seconds: number): Promise<Blob> {
  if (!file.type.includes("webm")) return file;
  const header = new Uint8Array(await file.slice(0, HEADER_BYTES).arrayBuffer());
  const durationOffset = header.findIndex((_, i) => NO_DURATION.every((byte, j) => header[i + j] === byte));
  if (durationOffset < 0) return file;

  const view = new DataView(await file.arrayBuffer());
  view.setFloat64(durationOffset + 3, seconds * 1000);
  const end = view.byteLength - 8;
  let offset = durationOffset;
  while (offset < end && view.getUint32(offset) !== CLUSTER) offset++;
  // from here on, the file is a sequence of clusters, each with its timecode and its blocks
  while (offset < end) {
    const start = view.getUint32(offset);
    if (start === CLUSTER) offset += CLUSTER_HEAD_BYTES;
    else if (start >>> 24 === TIMECODE) offset += 2 + (view.getUint8(offset + 1) & 0xf);
    else if (start >>> 20 === SIMPLE_BLOCK) {
      if (view.getUint8(offset + 5) === AUDIO_TRACK) view.setUint8(offset + 8, KEYFRAME);
      offset += 5 + (view.getUint32(offset + 1) & 0xfffffff);
    } else break;
  }
  return new Blob([view], { type: file.type });
}
