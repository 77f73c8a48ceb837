/** Who runs Tor: the daemon of the Android shell, or the desktop shell itself. */
import { useEventListener, useIntervalFn } from "@vueuse/core";
import { watch } from "vue";
import { withTimeout } from "#shared/lib/async/timeout";
import { getDesktopBridge, type DesktopTorStatus } from "#shared/native/desktop";
import { isAndroid } from "#shared/native/platform";
import type { TorMode, TorStatus } from "#shared/native/torChoice";
import { Tor, type DaemonState } from "#shared/native/torPlugins";
import {
  documentLanguage,
  fromNativeBridgeType,
  shouldAutoEnableSnowflake,
  toNativeBridgeType,
  type TorBridgeType,
} from "#shared/native/torRules";
import { torService } from "./torService";

export interface TorChoice {
  mode?: TorMode;
  bridge?: TorBridgeType;
}

interface TorHost {
  /** Hands the choice on. Fails when the host refuses it. */
  configure(mode: TorMode, bridge: TorBridgeType): Promise<void>;
  /** What the host has kept by itself. */
  readChoice(): Promise<TorChoice>;
  /** Tells how Tor is, now and at each change, until the scope around the call ends. The result asks the host anew. */
  follow(show: (status: TorStatus, info: string) => void): () => void;
}

const POLL_MS = 2000;
/** A shell that does not answer must not keep the application from starting. */
const ANSWER_LIMIT_MS = 2000;

function statusOf(state: DaemonState | "NEVER", progress: number): TorStatus {
  if (state === "RUNNING") return progress >= 100 ? "started" : "running";
  return state === "STARTING" ? "running" : state === "FAILED" ? "failed" : "stopped";
}

const daemon: TorHost = {
  async configure(mode, bridge) {
    await torService.ensureListeners();
    await torService.reconfigure({ mode, bridgeType: toNativeBridgeType(bridge) });
  },

  async readChoice() {
    const { mode, bridgeType } = await withTimeout(torService.getSettings(), ANSWER_LIMIT_MS, "Tor settings");
    const bridge = fromNativeBridgeType(bridgeType);
    const needsBridge = mode !== "neveruse" && bridge === "none" && shouldAutoEnableSnowflake(documentLanguage());
    return { mode, bridge: needsBridge ? "snowflake" : bridge };
  },

  follow(show) {
    const tell = (state: DaemonState | "NEVER", progress: number) =>
      show(statusOf(state, progress), progress > 0 && progress < 100 ? `Bootstrapped ${progress}%` : "");
    // events tell of every change; a page that starts anew or comes back may have missed some
    const ask = () =>
      Tor.getStatus().then(
        ({ state, progress }) => tell(state, progress),
        () => {},
      );
    watch([torService.state, torService.progress], ([state, progress]) => tell(state, progress));
    useEventListener(document, "visibilitychange", () => document.visibilityState === "visible" && ask());
    void ask();
    return ask;
  },
};

const desktop: TorHost = {
  async configure(mode, bridge) {
    const shell = getDesktopBridge();
    if (shell?.torConfigure) await shell.torConfigure({ mode, useSnowFlake2: bridge === "snowflake" });
    else if (shell?.torSetMode) await shell.torSetMode(mode);
    else if (mode !== "neveruse") throw new Error("This desktop shell has no Tor");
  },

  async readChoice() {
    const told = await askDesktop();
    if (!told?.settingsPersisted || !told.mode) return {};
    const { mode, useSnowFlake2 } = told;
    return { mode, ...(typeof useSnowFlake2 === "boolean" && { bridge: useSnowFlake2 ? "snowflake" : "none" }) };
  },

  follow(show) {
    const tell = (told?: DesktopTorStatus) => told && show(told.status, told.info ?? "");
    getDesktopBridge()?.onTorStatus?.(tell);
    const ask = () => askDesktop().then(tell, () => {});
    useIntervalFn(ask, POLL_MS);
    return ask;
  },
};

const askDesktop = async () =>
  await withTimeout(Promise.resolve(getDesktopBridge()?.torGetStatus?.()), ANSWER_LIMIT_MS, "Tor status");

/** Of this page; only for hosts that are able to run Tor. */
export const torHost: TorHost = isAndroid ? daemon : desktop;
