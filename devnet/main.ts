/** The local network: everything the messenger talks to, on this machine only. */
import { resolve } from "node:path";
import type { Settings } from "#shared/config/settings";
import { openControlServer } from "./controlServer.ts";
import { startHomeserver, type HomeserverControls, type HomeserverOptions } from "./homeserver/index.ts";
import { readKept, writeKept } from "./kept.ts";
import { startPlatform, type PlatformControls, type PlatformOptions } from "./platform/index.ts";
import { GIF_KEY } from "./platform/pictureServices.ts";
import { RELEASES, REPORTS, REPORTS_TOKEN } from "./platform/repository.ts";
import { seed, type Person } from "./seed.ts";
import { startTorProxy, type TorProxyControls } from "./torProxy.ts";

export interface DevnetOptions {
  /**
   * Keeps the state and the addresses here between runs, and makes two people and some channels at the first. Without
   * a folder the network starts empty, on free ports, and forgets everything.
   */
  folder?: string;
  /** Milliseconds from a transaction to its block. */
  blockDelay?: number;
  /** Told of whatever seems wrong with a call. */
  onWarning?: (text: string) => void;
}

export interface Devnet {
  /** For `globalThis.settings` of the page. */
  settings: Partial<Settings>;
  controls: { platform: PlatformControls; homeserver: HomeserverControls; tor: TorProxyControls };
  /** Where the same controls answer over HTTP. */
  controlsUrl: string;
  /** The accounts made at the first start. */
  people: Person[];
  close(): Promise<void>;
}

interface Kept {
  platform: Pick<PlatformOptions, "ports" | "state">;
  homeserver: HomeserverOptions;
  controlsPort: number;
  people: Person[];
}

export class RunningError extends Error {
  override message = "Kavro Chat is running from this folder already. Use that one, or end it first.";
}

const SAVE_EVERY = 30_000;

export async function startDevnet(options: DevnetOptions = {}): Promise<Devnet> {
  const { blockDelay, onWarning } = options;
  const folder = options.folder && resolve(options.folder);
  const kept = folder ? readKept<Kept>(folder) : undefined;
  if (kept && (await isRunning(kept.controlsPort, folder))) throw new RunningError();
  const { platform, homeserver } = await startServers({ ...kept?.platform, blockDelay, onWarning }, kept?.homeserver);
  const torProxy = await startTorProxy();
  const controls = { platform: platform.controls, homeserver: homeserver.controls, tor: torProxy.controls };
  const people = kept?.people ?? (options.folder ? seed(platform.controls) : []);
  const controlServer = await openControlServer({ ...controls, people, folder }, kept?.controlsPort);

  function save() {
    if (!folder) return;
    const { main, mirror } = homeserver.urls;
    const ports = { port: Number(new URL(main).port), mirrorPort: Number(new URL(mirror).port) };
    try {
      writeKept(folder, {
        platform: { ports: platform.ports, state: platform.snapshot() },
        homeserver: { ...ports, name: homeserver.name, state: homeserver.snapshot() },
        controlsPort: controlServer.port,
        people,
      } satisfies Kept);
    } catch (error) {
      onWarning?.(`the network's state could not be kept: ${error}`); // a full disk, or more than a file can hold
    }
  }
  if (folder) {
    save();
    process.on("exit", save);
  }
  const saving = setInterval(save, SAVE_EVERY).unref();

  let closed: Promise<void> | undefined;
  async function close() {
    save();
    process.off("exit", save);
    clearInterval(saving);
    await Promise.all([platform.close(), homeserver.close(), torProxy.close(), controlServer.stop()]);
  }

  return {
    settings: {
      stunServers: { stun: [], stunGlobal: [] },
      matrixHost: homeserver.urls.main,
      matrixMirrors: [homeserver.urls.mirror],
      matrixServerName: homeserver.name,
      proxies: platform.proxies,
      imageHost: platform.imageHost,
      ...webSettings(platform.webServices),
    },
    controls,
    controlsUrl: `http://127.0.0.1:${controlServer.port}`,
    people,
    close: () => (closed ??= close()),
  };
}

const webSettings = (address: string): Partial<Settings> => ({
  gifService: address,
  gifServiceKey: GIF_KEY,
  emojiPictures: address,
  issueTracker: address,
  issueRepository: REPORTS,
  issueRepositoryPage: `${address}/${REPORTS}`,
  issueTrackerToken: REPORTS_TOKEN,
  latestRelease: `${address}/repos/${RELEASES}/releases/latest`,
  releasePage: `${address}/${RELEASES}/releases/latest`,
  sourcePage: `${address}/${RELEASES}`,
});

/** Whether a network that keeps its state in the folder answers at the port. */
async function isRunning(port: number, folder?: string): Promise<boolean> {
  try {
    const answer = await fetch(`http://127.0.0.1:${port}/folder`, { signal: AbortSignal.timeout(2000) });
    return (await answer.json()) === folder;
  } catch {
    return false;
  }
}

async function startServers(platformOptions: PlatformOptions, homeserverOptions?: HomeserverOptions) {
  try {
    const platform = await startPlatform(platformOptions);
    return { platform, homeserver: await startHomeserver(homeserverOptions) };
  } catch (cause) {
    if (!homeserverOptions) throw cause;
    throw new Error("The local network's kept state does not fit this version; `npm run reset` forgets it", { cause });
  }
}
