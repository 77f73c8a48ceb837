import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { noteRequest } from "./directRequests.ts";

/** A server on loopback that can be stopped, connections and all, and started again at the same port. */
export interface LocalServer {
  port: number;
  server: Server;
  start(): Promise<void>;
  stop(): Promise<void>;
}

/** Listens at the port, or at a free one when none is given or somebody else has taken it since the last run. */
export async function openServer(port = 0, listener?: RequestListener): Promise<LocalServer> {
  const server = createServer(listener);
  server.keepAliveTimeout = 0; // a busy machine would close a connection just as its next request comes
  server.prependListener("request", noteRequest);
  server.prependListener("upgrade", noteRequest);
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
      const latecomers = setInterval(() => server.closeAllConnections(), 100); // taken on as the server closed
      await closed;
      clearInterval(latecomers);
    },
  };
  await local.start().catch((error: NodeJS.ErrnoException) => {
    if (!port || error.code !== "EADDRINUSE") throw error;
    local.port = 0;
    return local.start();
  });
  return local;
}
