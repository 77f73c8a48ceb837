import { existsSync, readFileSync, writeFileSync } from "node:fs";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { resolve } from "node:path";
import { normalizePath, runnerImport, type Plugin, type PreviewServer, type ViteDevServer } from "vite";
import type { Devnet } from "../devnet/main.ts";

/** Vite restarts when its configuration or the network's code changes. The previous network must be closed first. */
const earlier = globalThis as { runningDevnet?: Devnet };

const ENTRY = resolve("devnet/main.ts");
/** Loads the network's code only when needed. A normal import would make it part of the configuration of every build. */
const loadDevnet = () => runnerImport<typeof import("../devnet/main.ts")>(ENTRY);

/** Has the port of the first start, which later starts use again: browsers keep accounts by address and port. */
const PORT_FILE = ".devnet/port";

/** Runs the local network together with the page, which reads its addresses from /settings.js. */
export function devnet(): Plugin {
  function connect(server: ViteDevServer | PreviewServer, net: Devnet) {
    server.httpServer!.once("close", () => void net.close());
    // else the server could close a connection just as its next request arrives
    (server.httpServer as Server).keepAliveTimeout = 0;
    // replaces public/settings.js, a classic script that runs before the page's modules
    server.middlewares.use("/settings.js", (req, res) => {
      const settings = { ...net.settings, appSite: `http://${req.headers.host}` };
      forgetOtherNetwork(net.settings.matrixServerName!, req, res);
      res.setHeader("content-type", "text/javascript").end(`globalThis.settings = ${JSON.stringify(settings)}`);
    });
    // tests only know the page's address, and reach the controls through it
    server.middlewares.use("/devnet", (req, res) => {
      res.writeHead(307, { location: net.controlsUrl + req.url }).end();
    });
  }

  return {
    name: "devnet",
    config({ server }) {
      const mayChoosePort = !server?.port && !process.env.VITEST;
      return mayChoosePort && existsSync(PORT_FILE) ? { server: { port: Number(readFileSync(PORT_FILE)) } } : {};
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
      connect(server, net);
      const { httpServer } = server;
      httpServer.once("listening", () => {
        if (!existsSync(PORT_FILE)) writeFileSync(PORT_FILE, `${(httpServer.address() as AddressInfo).port}`);
      });
      server.printUrls = () => server.config.logger.info(summary(server.resolvedUrls?.local[0] ?? "", net));
      for (const signal of ["SIGINT", "SIGHUP"])
        if (!process.listenerCount(signal)) process.once(signal, () => process.exit());
    },
    async configurePreviewServer(server) {
      const { module } = await loadDevnet();
      connect(server, await module.startDevnet());
    },
  };
}

/** Clears the browser's storage if it is from another network, which doesn't exist any more after a reset. */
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
