import type { IncomingMessage, RequestListener, Server, ServerResponse } from "node:http";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

/** A server on loopback that can be stopped, connections and all, and opened again at the same port. */
export interface LocalServer {
  port: number;
  server: Server;
  start(): Promise<void>;
  stop(): Promise<void>;
}

export async function openServer(port = 0, listener?: RequestListener): Promise<LocalServer> {
  const server = createServer(listener);
  server.maxRequestsPerSocket = 1; // after a restart no client meets a dead connection that it had kept
  const local: LocalServer = {
    port,
    server,
    async start() {
      if (server.listening) return;
      await new Promise<void>((resolve, reject) => {
        server.once("error", reject);
        server.listen(local.port, "127.0.0.1", () => {
          server.off("error", reject);
          resolve();
        });
      });
      local.port = (server.address() as AddressInfo).port;
    },
    async stop() {
      if (!server.listening) return;
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
  await local.start().catch((error: NodeJS.ErrnoException) => {
    if (!port || error.code !== "EADDRINUSE") throw error;
    local.port = 0; // somebody else has taken the port since the last run
    return local.start();
  });
  return local;
}

/** Browsers call from the page's origin: every answer allows that, and the question before a call is answered here. */
export function allowAnyOrigin(request: IncomingMessage, response: ServerResponse): boolean {
  response.setHeader("access-control-allow-origin", "*");
  if (request.method !== "OPTIONS") return false;
  response.setHeader("access-control-allow-methods", "GET, POST, PUT, PATCH");
  response.setHeader("access-control-allow-headers", "content-type, accept, authorization");
  response.writeHead(204).end();
  return true;
}

export async function readText(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  return Buffer.concat(chunks).toString("utf8");
}

export function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { "content-type": "application/json;charset=utf-8" }).end(JSON.stringify(value));
}
