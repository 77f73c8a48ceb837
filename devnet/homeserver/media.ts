import { randomBytes } from "node:crypto";
import { badRequest, MatrixError, notFound } from "./errors.ts";
import { preview } from "./preview.ts";
import { FileAnswer, openRoute, route, type Call } from "./routing.ts";
import type { Store } from "./store.ts";

export function storeMedia(store: Store, bytes: Buffer, type: string, name?: string) {
  const id = randomBytes(12).toString("hex");
  store.media.set(id, { type, name, data: bytes.toString("base64") });
  return `mxc://${store.name}/${id}`;
}

function upload({ store, bytes, contentType, query }: Call) {
  const name = decodeAgain(query.get("filename") ?? "") || undefined;
  return { content_uri: storeMedia(store, bytes, contentType || "application/octet-stream", name) };
}

/** Some clients encode the name twice. */
function decodeAgain(name: string) {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

function download({ store, params }: Call) {
  const [server, id, name] = params;
  const found = server === store.name ? store.media.get(id) : undefined;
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

/** Returns the whole picture: this server does not scale it. */
function thumbnail(call: Call) {
  for (const side of ["width", "height"])
    if (!call.query.get(side)) throw badRequest("M_MISSING_PARAM", `Missing required integer query parameter ${side}`);
  const answer = download(call);
  if (!answer.headers["Content-Type"].startsWith("image/"))
    throw badRequest("M_UNKNOWN", "Cannot find any thumbnails for the requested media");
  return answer;
}

/** A route without an access token, which newer servers no longer have. */
const withoutToken = (answer: (call: Call) => unknown) => (call: Call) => {
  if (!call.store.settings.openMedia) throw notFound("Not found");
  return answer(call);
};

function urlPreview({ store, query }: Call) {
  const url = query.get("url");
  if (!url) throw new MatrixError(400, "M_MISSING_PARAM", "Missing query parameter url");
  return preview(url, (bytes, type) => storeMedia(store, bytes, type));
}

const limits = ({ store }: Call) => ({ "m.upload.size": store.settings.maxUploadSize });

export const mediaRoutes = [
  route("POST", "/_matrix/media/(?:r0|v3)/upload", upload),
  route("GET", "/_matrix/media/(?:r0|v3)/config", limits),
  route("GET", "/_matrix/client/v1/media/config", limits),
  openRoute("GET", "/_matrix/media/(?:r0|v3)/download/*/*", withoutToken(download)),
  openRoute("GET", "/_matrix/media/(?:r0|v3)/download/*/*/*", withoutToken(download)),
  openRoute("GET", "/_matrix/media/(?:r0|v3)/thumbnail/*/*", withoutToken(thumbnail)),
  route("GET", "/_matrix/client/v1/media/download/*/*", download),
  route("GET", "/_matrix/client/v1/media/download/*/*/*", download),
  route("GET", "/_matrix/client/v1/media/thumbnail/*/*", thumbnail),
  route("GET", "/_matrix/media/(?:r0|v3)/preview_url", urlPreview),
  route("GET", "/_matrix/client/v1/media/preview_url", urlPreview),
];
