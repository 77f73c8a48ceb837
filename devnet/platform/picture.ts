import { encodePng } from "../png.ts";

type Colour = [red: number, green: number, blue: number];

/** A colour gradient as PNG in Base64. */
export function drawPicture(width: number, height: number, top: Colour, bottom: Colour): string {
  const lines = Array.from({ length: height }, (_, y) => {
    const colour = top.map((value, i) => Math.round(value + ((bottom[i] - value) * y) / height));
    return Buffer.alloc(width * 3, Buffer.from(colour));
  });
  return encodePng(width, lines).toString("base64");
}
