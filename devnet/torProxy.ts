/**
 * Stands in for the phone's Tor daemon and its local proxy: `/` and the encoded address fetches that address, on this
 * machine only. It follows redirects itself.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { Readable } from "node:stream";
import type { ReadableStream } from "node:stream/web";
import { directRequests, noteRequest, TOR_MARK } from "./directRequests.ts";
import { openServer } from "./localServer.ts";

export interface TorProxyControls {
  port: number;
  settings: {
    /** Answers with an error. */
    refuse: boolean;
    /** Never answers. */
    hang: boolean;
    /** Passes redirects back, as it should not. */
    passRedirects: boolean;
  };
  /** What went through, oldest first. */
  requests: string[];
  /** What a browser has sent past the proxy since it was first asked for; its name is a part of its user agent. */
  direct(browser: string): string[];
}

const HOP_BY_HOP = /^(host|connection|keep-alive|transfer-encoding|content-length|content-encoding|accept-encoding)$/;
const REMEMBERED = 5000;

export async function startTorProxy() {
  const settings = { refuse: false, hang: false, passRedirects: false };
  const requests: string[] = [];

  async function forward(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = "GET", headers } = request;
    response.setHeader("access-control-allow-origin", headers.origin ?? "*");
    response.setHeader("access-control-expose-headers", "*");
    if (method === "OPTIONS") {
      response.setHeader("access-control-allow-methods", "GET, HEAD, POST, PUT, PATCH, DELETE");
      response.setHeader("access-control-allow-headers", headers["access-control-request-headers"] ?? "*");
      return void response.writeHead(204).end();
    }
    const url = new URL(decodeURIComponent(request.url!.slice(1)));
    requests.push(`${method} ${url.host}${url.pathname}`);
    if (requests.length > REMEMBERED) requests.shift();
    if (settings.hang) return;
    if (settings.refuse || !/^(127\.0\.0\.1|localhost)$/.test(url.hostname)) return void response.writeHead(502).end();

    const kept = Object.entries(headers).filter(([name]) => !HOP_BY_HOP.test(name)) as [string, string][];
    const leaving = new AbortController();
    response.once("close", () => leaving.abort());
    const answer = await fetch(url, {
      method,
      headers: [...kept, [TOR_MARK, "1"]],
      body: /^(GET|HEAD)$/.test(method) ? undefined : (Readable.toWeb(request) as BodyInit),
      duplex: "half",
      redirect: settings.passRedirects ? "manual" : "follow",
      signal: leaving.signal,
    } as RequestInit);
    for (const [name, value] of answer.headers)
      if (!HOP_BY_HOP.test(name) && !name.startsWith("access-control-")) response.setHeader(name, value);
    response.writeHead(answer.status);
    if (answer.body)
      Readable.fromWeb(answer.body as ReadableStream)
        .on("error", () => response.destroy())
        .pipe(response);
    else response.end();
  }

  const server = await openServer(0, (request, response) => {
    forward(request, response).catch(() => (response.headersSent ? response.destroy() : response.writeHead(502).end()));
  });
  server.server.off("request", noteRequest); // on the way through Tor
  const controls: TorProxyControls = { port: server.port, settings, requests, direct: directRequests };
  return { controls, close: () => server.stop() };
}
