import { crc32, deflateSync } from "node:zlib";

function chunk(type: string, data: Buffer = Buffer.alloc(0)): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  check.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, check]);
}

/** A pixel is three bytes, or one bit with a palette of two colours. */
export function encodePng(width: number, lines: Buffer[], palette?: Buffer): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width);
  header.writeUInt32BE(lines.length, 4);
  header.set(palette ? [1, 3] : [8, 2], 8);
  const pixels = lines.flatMap((line) => [Buffer.from([0]), line]); // no filter
  return Buffer.concat([
    Buffer.from("\x89PNG\r\n\x1a\n", "latin1"),
    chunk("IHDR", header),
    ...(palette ? [chunk("PLTE", palette)] : []),
    chunk("IDAT", deflateSync(Buffer.concat(pixels))),
    chunk("IEND"),
  ]);
}
