/** The image host: stores uploaded pictures and serves them. */
import { createHash } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { openServer, type LocalServer } from "../localServer.ts";
import type { Faults } from "./faults.ts";
import { allowAnyOrigin, readText, sendJson } from "./http.ts";

const FORMATS: [start: string, type: string][] = [
  ["ffd8ff", "image/jpeg"],
  ["89504e47", "image/png"],
  ["47494638", "image/gif"],
  ["52494646", "image/webp"],
];

export interface ImageHost extends LocalServer {
  /** Base64 by id. */
  images: Record<string, string>;
  /** Stores a picture in Base64 and returns its address. */
  store(file: string): string;
}

export async function openImageHost(
  faults: Faults,
  port?: number,
  images: Record<string, string> = {},
): Promise<ImageHost> {
  const server = await openServer(port, async (request, response) => {
    if (allowAnyOrigin(request, response) || (await faults.apply(request.url!.slice(1), response))) return;
    await answer(images, request, response);
  });
  return Object.assign(server, {
    images,
    store: (file: string) => `http://127.0.0.1:${server.port}/i/${storeImage(images, file)}`,
  });
}

async function answer(images: ImageHost["images"], request: IncomingMessage, response: ServerResponse) {
  const id = /^\/i\/(\w+)$/.exec(request.url!)?.[1];
  if (request.method === "POST" && request.url === "/up") {
    sendJson(response, 200, takeImage(images, new URLSearchParams(await readText(request))));
  } else if (request.method === "GET" && id && Object.hasOwn(images, id)) {
    const bytes = Buffer.from(images[id], "base64");
    response.writeHead(200, { "content-type": formatOf(bytes)! }).end(bytes);
  } else {
    sendJson(response, 404, { success: false, error: "Not found" });
  }
}

function takeImage(images: ImageHost["images"], form: URLSearchParams) {
  const refuse = (error: string) => ({ success: false, error });
  const file = form.get("file") ?? "";
  if (!/^[\da-f]{32}$/.test(form.get("api_key") ?? "")) return refuse("Invalid api key");
  if (!/^[\w+/]+={0,2}$/.test(file) || !formatOf(Buffer.from(file, "base64"))) return refuse("Not an image");
  return { success: true, data: { ident: storeImage(images, file) } };
}

function storeImage(images: ImageHost["images"], file: string): string {
  const ident = createHash("sha256").update(file).digest("hex").slice(0, 16);
  images[ident] = file;
  return ident;
}

export const formatOf = (bytes: Buffer) =>
  FORMATS.find(([start]) => bytes.toString("hex", 0, 4).startsWith(start))?.[1];
