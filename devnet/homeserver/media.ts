import { randomBytes } from "node:crypto";
import { badRequest, MatrixError, notFound } from "./errors.ts";
import { preview } from "./preview.ts";
import { FileAnswer, openRoute, route, type Call } from "./routing.ts";
import type { World } from "./world.ts";

export function keepMedia(world: World, bytes: Buffer, type: string, name?: string) {
  const id = randomBytes(12).toString("hex");
  world.media.set(id, { type, name, data: bytes.toString("base64") });
  return `mxc://${world.name}/${id}`;
}

function upload({ world, bytes, contentType, query }: Call) {
  const name = decodedAgain(query.get("filename") ?? "") || undefined;
  return { content_uri: keepMedia(world, bytes, contentType || "application/octet-stream", name) };
}

/** Some clients encode the name twice. */
function decodedAgain(name: string) {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

function download({ world, params }: Call) {
  const [server, id, name] = params;
  const found = server === world.name ? world.media.get(id) : undefined;
  if (!found) throw notFound("Not found");
  const shownName = name || found.name;
  const bytes = Buffer.from(found.data, "base64");
  return new FileAnswer(bytes, {
    "Content-Type": found.type,
    "Content-Length": `${bytes.length}`,
    "Content-Disposition": shownName ? `inline; filename*=utf-8''${encodeURIComponent(shownName)}` : "inline",
    "Content-Security-Policy": "sandbox; default-src 'none'",
    "Cache-Control": "public,max-age=86400",
  });
}

/** The picture itself: how small it is shown is the page's affair. */
function thumbnail(call: Call) {
  for (const side of ["width", "height"])
    if (!call.query.get(side)) throw badRequest("M_MISSING_PARAM", `Missing required integer query parameter ${side}`);
  const answer = download(call);
  if (!answer.headers["Content-Type"].startsWith("image/"))
    throw badRequest("M_UNKNOWN", "Cannot find any thumbnails for the requested media");
  return answer;
}

/** Addresses without a token, which newer servers have closed. */
const old = (answer: (call: Call) => unknown) => (call: Call) => {
  if (!call.world.settings.openMedia) throw notFound("Not found");
  return answer(call);
};

function urlPreview({ world, query }: Call) {
  const url = query.get("url");
  if (!url) throw new MatrixError(400, "M_MISSING_PARAM", "Missing query parameter url");
  return preview(url, (bytes, type) => keepMedia(world, bytes, type));
}

const limits = ({ world }: Call) => ({ "m.upload.size": world.settings.maxUploadSize });

export const mediaRoutes = [
  route("POST", "/_matrix/media/(?:r0|v3)/upload", upload),
  route("GET", "/_matrix/media/(?:r0|v3)/config", limits),
  route("GET", "/_matrix/client/v1/media/config", limits),
  openRoute("GET", "/_matrix/media/(?:r0|v3)/download/*/*", old(download)),
  openRoute("GET", "/_matrix/media/(?:r0|v3)/download/*/*/*", old(download)),
  openRoute("GET", "/_matrix/media/(?:r0|v3)/thumbnail/*/*", old(thumbnail)),
  route("GET", "/_matrix/client/v1/media/download/*/*", download),
  route("GET", "/_matrix/client/v1/media/download/*/*/*", download),
  route("GET", "/_matrix/client/v1/media/thumbnail/*/*", thumbnail),
  route("GET", "/_matrix/media/(?:r0|v3)/preview_url", urlPreview),
  route("GET", "/_matrix/client/v1/media/preview_url", urlPreview),
];
