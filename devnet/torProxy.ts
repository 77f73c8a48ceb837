/**
 * Replaces the phone's Tor proxy in tests. The path of a request is the encoded address to fetch, which must be on this
 * machine. The proxy follows redirects itself.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { Readable } from "node:stream";
import type { ReadableStream } from "node:stream/web";
import { directRequests, recordRequest, TOR_HEADER } from "./directRequests.ts";
import { openServer } from "./localServer.ts";

export interface TorProxyControls {
  port: number;
  settings: {
    /** Responds with an error. */
    refuse: boolean;
    /** Never responds. */
    hang: boolean;
    /** Returns redirects to the client, which a correct proxy doesn't. */
    passRedirects: boolean;
  };
  /** Forwarded requests, oldest first. */
  requests: string[];
  /** The requests that a browser has sent without the proxy since the first call. `browser` is a part of its user agent. */
  direct(browser: string): string[];
}

const HOP_BY_HOP = /^(host|connection|keep-alive|transfer-encoding|content-length|content-encoding|accept-encoding)$/;
const MAX_REQUESTS = 5000;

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
    if (requests.length > MAX_REQUESTS) requests.shift();
    if (settings.hang) return;
    if (settings.refuse || !/^(127\.0\.0\.1|localhost)$/.test(url.hostname)) return void response.writeHead(502).end();

    const forwarded = Object.entries(headers).filter(([name]) => !HOP_BY_HOP.test(name)) as [string, string][];
    const closed = new AbortController();
    response.once("close", () => closed.abort());
    const answer = await fetch(url, {
      method,
      headers: [...forwarded, [TOR_HEADER, "1"]],
      body: /^(GET|HEAD)$/.test(method) ? undefined : (Readable.toWeb(request) as BodyInit),
      duplex: "half",
      redirect: settings.passRedirects ? "manual" : "follow",
      signal: closed.signal,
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
  server.server.off("request", recordRequest); // requests to the proxy itself are not direct
  const controls: TorProxyControls = { port: server.port, settings, requests, direct: directRequests };
  return { controls, close: () => server.stop() };
}
