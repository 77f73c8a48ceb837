import type { Plugin, PreviewServer, ViteDevServer } from "vite";
import { startDevnet } from "../devnet/main.ts";

/** Runs the local network beside the page, in development and preview; the page reads their addresses from /settings.js. */
export function devnet(): Plugin {
  async function start(server: ViteDevServer | PreviewServer) {
    if (!server.httpServer) return; // Vitest's own server has none; tests start a network themselves
    const net = await startDevnet();
    server.httpServer.once("close", net.close);
    // stands in for public/settings.js: a classic script before the entry, so the settings are there from the first line
    server.middlewares.use("/settings.js", (_req, res) => {
      res.setHeader("content-type", "text/javascript").end(`globalThis.settings = ${JSON.stringify(net.settings)}`);
    });
  }
  return { name: "devnet", configureServer: start, configurePreviewServer: start };
}
