/** GIF search and pictures of combined emoji. All pictures are plain colours. */

interface ServiceRequest {
  method: string;
  /** Without the first slash. */
  path: string;
  query: URLSearchParams;
  /** The address of this service. */
  address: string;
}

export const GIF_KEY = "k".repeat(64);

const titles = Array.from({ length: 60 }, (_, i) => `${["Cat", "Dog", "Tea", "Rain"][i % 4]} ${Math.floor(i / 4) + 1}`);
const widths = { hd: 480, md: 220, sm: 120, xs: 60 };
const disc = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAEAAAABAAQMAAACQp+OdAAAABlBMVEX/////zDMzxR7HAAAAAXRSTlMAQObYZgAAAIdJREFUeNqt0rENgCAQBVCMBaUjMAqjyWiO4giUFMRT7usnEUIsvMZX3AW8jzG9cgnfSSQoFpGo8CJZIVfdLWiyBTt60e0KEoYwthYc97TOP5iAYGZgq7DAXrEAsQMHpBE8kP/Hl9MHl2//tN0GF9XusK6XC2cEDIUxMThGWcNl3HwAfBKvOgHjDV2iMS0j/QAAAABJRU5ErkJggg==",
  "base64",
);

/** Returns a picture or search results, or undefined if the request is for another service. */
export function answerPictures({ method, path, query, address }: ServiceRequest): Buffer | object | undefined {
  if (method !== "GET") return undefined;
  if (/^android\/keyboard\/emojikitchen\/\d{8}\/(u[-\da-fu]+)\/\1_u[-\da-fu]+\.png$/.test(path)) return disc;
  const gif = /^gifs\/(\d+)\.gif$/.exec(path);
  if (gif) return colours(Number(gif[1]));
  if (path === `api/v1/${GIF_KEY}/gifs/trending`) return gifPage(titles, query, address);
  if (path !== `api/v1/${GIF_KEY}/gifs/search`) return undefined;
  const text = (query.get("q") ?? "").toLowerCase();
  return gifPage(
    titles.filter((title) => title.toLowerCase().includes(text)),
    query,
    address,
  );
}

function gifPage(found: string[], query: URLSearchParams, address: string) {
  const [page, size] = [Number(query.get("page")), Number(query.get("per_page"))];
  const data = found.slice((page - 1) * size, page * size).map((title) => gifItem(title, address));
  return { data: { data, has_next: found.length > page * size } };
}

function gifItem(title: string, address: string) {
  const id = titles.indexOf(title);
  const url = `${address}/gifs/${id}.gif`;
  const file = Object.entries(widths).map(([size, width]) => {
    const picture = { url, width, height: Math.round(width * (0.6 + (id % 5) / 5)) };
    return [size, { gif: picture, jpg: picture }];
  });
  return { id, title, file: Object.fromEntries(file) };
}

/** An animated GIF of one pixel that alternates between two colours. */
function colours(id: number): Buffer {
  const shade = (id * 37) % 200;
  const frame = (colour: number) => `21f90400320000002c00000000010001000002024${colour ? "c" : "4"}0100`;
  const palette = Buffer.from([shade, 120, 220 - shade, 250, 200 - shade, 80]).toString("hex");
  const loop = "21ff0b4e45545343415045322e300301000000";
  return Buffer.from(`47494638396101000100800000${palette}${loop}${frame(0)}${frame(1)}3b`, "hex");
}
