import { existsSync, readFileSync, writeFileSync } from "node:fs";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { resolve } from "node:path";
import { normalizePath, runnerImport, type Plugin, type PreviewServer, type ViteDevServer } from "vite";
import type { Devnet } from "../devnet/main.ts";

/** Vite starts anew when its configuration or the network's code changes; the network before must end first. */
const earlier = globalThis as { runningDevnet?: Devnet };

const ENTRY = resolve("devnet/main.ts");
/** The network's code is loaded when it starts: an import above would make it part of the configuration of every build. */
const loadDevnet = () => runnerImport<typeof import("../devnet/main.ts")>(ENTRY);

/** The port that the first start has found free: whoever is signed in is so at that address alone. */
const PORT = ".devnet/port";

/** Runs the local network beside the page, which reads the addresses from /settings.js. */
export function devnet(): Plugin {
  function join(server: ViteDevServer | PreviewServer, net: Devnet) {
    server.httpServer!.once("close", () => void net.close());
    (server.httpServer as Server).keepAliveTimeout = 0; // as in devnet/localServer.ts
    // stands in for public/settings.js: a classic script before the entry, so the settings are there from the first line
    server.middlewares.use("/settings.js", (req, res) => {
      const settings = { ...net.settings, appSite: `http://${req.headers.host}` };
      forgetOtherNetwork(net.settings.matrixServerName!, req, res);
      res.setHeader("content-type", "text/javascript").end(`globalThis.settings = ${JSON.stringify(settings)}`);
    });
    // tests know the page's address only, and find the controls here
    server.middlewares.use("/devnet", (req, res) => {
      res.writeHead(307, { location: net.controlsUrl + req.url }).end();
    });
  }

  return {
    name: "devnet",
    config({ server }) {
      const isFree = !server?.port && !process.env.VITEST;
      return isFree && existsSync(PORT) ? { server: { port: Number(readFileSync(PORT)) } } : {};
    },
    async configureServer(server) {
      if (!server.httpServer || process.env.VITEST) return; // tests start a network themselves
      await earlier.runningDevnet?.close();
      const onWarning = (text: string) => server.config.logger.warn(`[local network] ${text}`, { timestamp: true });
      const { module, dependencies } = await loadDevnet();
      server.config.configFileDependencies.push(...[ENTRY, ...dependencies].map(normalizePath));
      const net = await module.startDevnet({ folder: ".devnet", onWarning }).catch((error: Error) => {
        if (!(error instanceof module.RunningError)) throw error;
        server.config.logger.error(error.message);
        process.exit(1);
      });
      earlier.runningDevnet = net;
      join(server, net);
      const { httpServer } = server;
      httpServer.once("listening", () => {
        if (!existsSync(PORT)) writeFileSync(PORT, `${(httpServer.address() as AddressInfo).port}`);
      });
      server.printUrls = () => server.config.logger.info(summary(server.resolvedUrls?.local[0] ?? "", net));
      for (const signal of ["SIGINT", "SIGHUP"])
        if (!process.listenerCount(signal)) process.once(signal, () => process.exit());
    },
    async configurePreviewServer(server) {
      const { module } = await loadDevnet();
      join(server, await module.startDevnet());
    },
  };
}

/** After a reset the page's accounts are unknown here: a browser that last met another network drops them. */
function forgetOtherNetwork(name: string, { headers }: IncomingMessage, response: ServerResponse): void {
  const cookie = `network-${headers.host!.split(":").at(-1)}=`; // all ports of a host share their cookies
  const last = headers.cookie?.split("; ").find((one) => one.startsWith(cookie));
  if (last && last !== cookie + name) response.setHeader("clear-site-data", '"storage"');
  response.setHeader("set-cookie", `${cookie}${name}; Max-Age=31536000; SameSite=Lax`);
}

function summary(page: string, { people, controlsUrl }: Devnet): string {
  const width = Math.max(0, ...people.map(({ name }) => name.length));
  return [
    "",
    `  Kavro Chat is ready:  ${page}`,
    "",
    "  Sign in with one of these mnemonic phrases, and with the other in a private window:",
    ...people.map(({ name, phrase }) => `    ${name.padEnd(width)}  ${phrase}`),
    "",
    `  Coins, blocks, failures and more:  curl ${controlsUrl}`,
    "  Ctrl-C stops everything. Accounts and chats are kept; `npm run reset` forgets them.",
    "",
  ].join("\n");
}
