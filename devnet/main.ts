/** The local network: everything the messenger talks to, on this machine only. */
import type { Settings } from "../src/shared/config/settings.ts";
import { openControlServer } from "./controlServer.ts";
import { startHomeserver, type HomeserverControls, type HomeserverOptions } from "./homeserver/index.ts";
import { isTaken, readKept, take, writeKept } from "./kept.ts";
import { startPlatform, type PlatformControls, type PlatformOptions } from "./platform/index.ts";
import { seed, type Person } from "./seed.ts";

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
  controls: { platform: PlatformControls; homeserver: HomeserverControls };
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

const SAVE_EVERY = 30_000;

export async function startDevnet({ folder, blockDelay, onWarning }: DevnetOptions = {}): Promise<Devnet> {
  if (folder && isTaken(folder)) {
    onWarning?.("another local network is running; this one starts empty and keeps nothing");
    folder = undefined;
  }
  const kept = folder ? readKept<Kept>(folder) : undefined;
  const { platform, homeserver } = await startServers({ ...kept?.platform, blockDelay, onWarning }, kept?.homeserver);
  const controls = { platform: platform.controls, homeserver: homeserver.controls };
  const controlServer = await openControlServer(controls, kept?.controlsPort);
  const people = kept?.people ?? (folder ? seed(platform.controls) : []);

  function save() {
    if (!folder) return;
    const { main, mirror } = homeserver.urls;
    const ports = { port: Number(new URL(main).port), mirrorPort: Number(new URL(mirror).port) };
    writeKept(folder, {
      platform: { ports: platform.ports, state: platform.snapshot() },
      homeserver: { ...ports, name: homeserver.name, state: homeserver.snapshot() },
      controlsPort: controlServer.port,
      people,
    } satisfies Kept);
  }
  if (folder) {
    take(folder);
    save();
    process.on("exit", save);
  }
  const saving = setInterval(save, SAVE_EVERY).unref();

  let closed: Promise<void> | undefined;
  async function close() {
    save();
    process.off("exit", save);
    clearInterval(saving);
    await Promise.all([platform.close(), homeserver.close(), controlServer.stop()]);
  }

  return {
    settings: {
      matrixHost: homeserver.urls.main,
      matrixMirrors: [homeserver.urls.mirror],
      matrixServerName: homeserver.name,
      proxies: platform.proxies,
      imageHost: platform.imageHost,
    },
    controls,
    controlsUrl: `http://127.0.0.1:${controlServer.port}`,
    people,
    close: () => (closed ??= close()),
  };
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
