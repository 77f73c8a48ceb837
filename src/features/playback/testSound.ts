/** A quiet tone, as a WAV file. */
export function sound(seconds: number): ArrayBuffer {
  const rate = 8000;
  const size = rate * seconds;
  const view = new DataView(new ArrayBuffer(44 + size));
  const text = (at: number, value: string) => [...value].forEach((c, i) => view.setUint8(at + i, c.charCodeAt(0)));
  text(0, "RIFF");
  view.setUint32(4, 36 + size, true);
  text(8, "WAVEfmt ");
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, rate, true);
  view.setUint32(28, rate, true);
  view.setUint16(32, 1, true);
  view.setUint16(34, 8, true);
  text(36, "data");
  view.setUint32(40, size, true);
  for (let i = 0; i < size; i++) view.setUint8(44 + i, 128 + 20 * Math.sin(i / 5));
  return view.buffer;
}

/** The header of a voice message recorded in Firefox. */
const FIREFOX_HEAD =
  "GkXfowEAAAAAAAAfQoaBAUL3gQFC8oEEQvOBCEKChHdlYm1Ch4ECQoWBAhhTgGcB/////////xFNm3QBAAAAAAAAABVJqWYBAAAAAAAASSrXsYMP" +
  "QkBEiYgAAAAAAAAAAE2AmFFUbXV4aW5nQXBwTGliV2ViTS0wLjAuMVdBmVFUd3JpdGluZ0FwcExpYldlYk0tMC4wLjEWVK5rAQAAAAAAAGCuAQAA" +
  "AAAAAFfXgQJzxYTPLnlDg4ECVqqEAGMuoFa7hATEtACGhkFfT1BVU2Oik09wdXNIZWFkAQE4AUSsAAAAAAAlhoiET1BVU+EBAAAAAAAADbWIQOWI" +
  "gAAAAACfgQE=";

/** Silence, as Firefox records it. */
export function firefoxSound(seconds: number): Uint8Array<ArrayBuffer> {
  const file = Array.from(atob(FIREFOX_HEAD), (c) => c.charCodeAt(0));
  for (let second = 0; second < seconds; second++) {
    const start = second * 1000 + 6;
    file.push(0x1f, 0x43, 0xb6, 0x75, 1, ...Array(7).fill(255), 0xe7, 0x82, start >> 8, start & 255);
    for (let ms = 0; ms < 1000; ms += 20) file.push(0xa3, 0x10, 0, 0, 7, 0x82, ms >> 8, ms & 255, 0, 0xf8, 0xff, 0xfe);
  }
  return Uint8Array.from(file);
}
