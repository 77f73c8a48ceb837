import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { recordRequest } from "./directRequests.ts";

/** A server on loopback that tests can stop, which closes its connections, and start again on the same port. */
export interface LocalServer {
  port: number;
  server: Server;
  start(): Promise<void>;
  stop(): Promise<void>;
}

/** Listens on the given port, or on a free one if none is given or another program uses it. */
export async function openServer(port = 0, listener?: RequestListener): Promise<LocalServer> {
  const server = createServer(listener);
  server.keepAliveTimeout = 0; // else the server could close a connection just as its next request arrives
  server.prependListener("request", recordRequest);
  server.prependListener("upgrade", recordRequest);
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
      const closing = setInterval(() => server.closeAllConnections(), 100); // some are accepted while the server closes
      await closed;
      clearInterval(closing);
    },
  };
  await local.start().catch((error: NodeJS.ErrnoException) => {
    if (!port || error.code !== "EADDRINUSE") throw error;
    local.port = 0;
    return local.start();
  });
  return local;
}
