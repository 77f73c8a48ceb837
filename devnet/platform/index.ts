/** The social network's servers for development and tests: a blockchain, two proxies for it, an image host and web services. */
import type { PlatformProxy } from "#shared/config/settings";
import { CallLog } from "./callLog.ts";
import { Chain, type ChainState } from "./chain.ts";
import { createControls, type PlatformControls } from "./controls.ts";
import { Faults } from "./faults.ts";
import { openImageHost } from "./imageHost.ts";
import { Miner } from "./miner.ts";
import { Proxy, type Network } from "./proxy.ts";
import { Registration } from "./registration.ts";
import type { RepositoryState } from "./repository.ts";
import { openWebServices } from "./webServices.ts";

export type { PlatformControls } from "./controls.ts";

interface PlatformSnapshot {
  chain: ChainState;
  images: Record<string, string>;
  repository?: RepositoryState;
}

export interface PlatformOptions {
  /** Ports of an earlier run; free ones by default. */
  ports?: { proxies: { port: number; wss: number }[]; images: number; web?: number };
  state?: PlatformSnapshot;
  /** Milliseconds from a transaction to its block. */
  blockDelay?: number;
  /** Called when a request looks wrong. */
  onWarning?: (text: string) => void;
}

export interface Platform {
  proxies: PlatformProxy[];
  imageHost: string;
  /** GIF search, emoji pictures, bug reports and releases. */
  webServices: string;
  ports: NonNullable<PlatformOptions["ports"]>;
  controls: PlatformControls;
  snapshot(): PlatformSnapshot;
  close(): Promise<void>;
}

const NODES = ["node-a", "node-b"];

export async function startPlatform(options: PlatformOptions = {}): Promise<Platform> {
  const { ports, state, blockDelay = 2000, onWarning = () => {} } = options;
  const chain = new Chain(state?.chain);
  const log = new CallLog(onWarning);
  const network: Network = {
    chain,
    registration: new Registration(chain),
    faults: new Faults(),
    log,
    nodes: NODES,
    stoppedNodes: new Set(),
  };
  const images = await openImageHost(network.faults, ports?.images, state?.images);
  const web = await openWebServices(network.faults, ports?.web, state?.repository);
  const proxies = await Promise.all(NODES.map((node, i) => Proxy.open(network, node, ports?.proxies[i])));
  const miner = new Miner(chain, blockDelay);
  chain.onWarning = (text) => log.warn(text);
  chain.onBlock = (block) => proxies.forEach((proxy) => proxy.sendBlock(block));
  miner.start();

  return {
    proxies: proxies.map((proxy) => proxy.address),
    imageHost: `http://127.0.0.1:${images.port}`,
    webServices: `http://127.0.0.1:${web.port}`,
    ports: { proxies: proxies.map((proxy) => proxy.address), images: images.port, web: web.port },
    controls: createControls(network, proxies, miner, images),
    snapshot: () => ({ chain: chain.snapshot(), images: images.images, repository: web.repository }),
    async close() {
      miner.stop();
      await Promise.all([...proxies, images, web].map((server) => server.stop()));
    },
  };
}
