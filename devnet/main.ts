/** Starts the local network: all servers that the messenger uses, on this machine only. */
import { resolve } from "node:path";
import type { Settings } from "#shared/config/settings";
import { openControlServer } from "./controlServer.ts";
import { startHomeserver, type HomeserverControls, type HomeserverOptions } from "./homeserver/index.ts";
import { loadState, saveState } from "./storedState.ts";
import { startPlatform, type PlatformControls, type PlatformOptions } from "./platform/index.ts";
import { GIF_KEY } from "./platform/pictureServices.ts";
import { RELEASES, REPORTS, REPORTS_TOKEN } from "./platform/repository.ts";
import { seed, type Person } from "./seed.ts";
import { startTorProxy, type TorProxyControls } from "./torProxy.ts";

export interface DevnetOptions {
  /**
   * Stores the state and the ports between runs. The first run creates two accounts and some channels. Without a folder, the
   * network starts empty on free ports, and stores nothing.
   */
  folder?: string;
  /** Milliseconds from a transaction to its block. */
  blockDelay?: number;
  /** Called when a request looks wrong. */
  onWarning?: (text: string) => void;
}

export interface Devnet {
  /** The page must set them as `globalThis.settings`. */
  settings: Partial<Settings>;
  controls: { platform: PlatformControls; homeserver: HomeserverControls; tor: TorProxyControls };
  /** The address of the same controls over HTTP. */
  controlsUrl: string;
  /** The accounts created at the first start. */
  people: Person[];
  close(): Promise<void>;
}

interface StoredState {
  platform: Pick<PlatformOptions, "ports" | "state">;
  homeserver: HomeserverOptions;
  controlsPort: number;
  people: Person[];
}

export class RunningError extends Error {
  override message = "Kavro Chat is running from this folder already. Use that one, or end it first.";
}

const SAVE_INTERVAL_MS = 30_000;

export async function startDevnet(options: DevnetOptions = {}): Promise<Devnet> {
  const { blockDelay, onWarning } = options;
  const folder = options.folder && resolve(options.folder);
  const stored = folder ? loadState<StoredState>(folder) : undefined;
  if (stored && (await isRunning(stored.controlsPort, folder))) throw new RunningError();
  const { platform, homeserver } = await startServers(
    { ...stored?.platform, blockDelay, onWarning },
    stored?.homeserver,
  );
  const torProxy = await startTorProxy();
  const controls = { platform: platform.controls, homeserver: homeserver.controls, tor: torProxy.controls };
  const people = stored?.people ?? (options.folder ? seed(platform.controls) : []);
  const controlServer = await openControlServer({ ...controls, people, folder }, stored?.controlsPort);

  function save() {
    if (!folder) return;
    const { main, mirror } = homeserver.urls;
    const ports = { port: Number(new URL(main).port), mirrorPort: Number(new URL(mirror).port) };
    try {
      saveState(folder, {
        platform: { ports: platform.ports, state: platform.snapshot() },
        homeserver: { ...ports, name: homeserver.name, state: homeserver.snapshot() },
        controlsPort: controlServer.port,
        people,
      } satisfies StoredState);
    } catch (error) {
      onWarning?.(`the network's state could not be stored: ${error}`); // the disk is full, or the state too large for a file
    }
  }
  if (folder) {
    save();
    process.on("exit", save);
  }
  const saving = setInterval(save, SAVE_INTERVAL_MS).unref();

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

/** Whether a network that stores its state in this folder is running on the port. */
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
    throw new Error("The local network's stored state does not fit this version; `npm run reset` removes it", {
      cause,
    });
  }
}
