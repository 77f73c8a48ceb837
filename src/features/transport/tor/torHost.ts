/** Common interface to the Tor daemon on Android and to the desktop shell, which runs its own Tor. */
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
  /** Applies the settings. Rejects if the host refuses them. */
  configure(mode: TorMode, bridge: TorBridgeType): Promise<void>;
  /** The settings that the host has stored. */
  readChoice(): Promise<TorChoice>;
  /**
   * Reports the status now and at each change until the current effect scope ends. Returns a function that requests it
   * again.
   */
  follow(show: (status: TorStatus, info: string) => void): () => void;
}

const POLL_INTERVAL_MS = 2000;
/** An unresponsive shell must not block the start of the application. */
const RESPONSE_TIMEOUT_MS = 2000;

function statusOf(state: DaemonState | "NEVER", progress: number): TorStatus {
  if (state === "RUNNING") return progress >= 100 ? "started" : "running";
  if (state === "STARTING") return "running";
  return state === "FAILED" ? "failed" : "stopped";
}

const daemon: TorHost = {
  async configure(mode, bridge) {
    await torService.ensureListeners();
    await torService.reconfigure({ mode, bridgeType: toNativeBridgeType(bridge) });
  },

  async readChoice() {
    const { mode, bridgeType } = await withTimeout(torService.getSettings(), RESPONSE_TIMEOUT_MS, "Tor settings");
    const bridge = fromNativeBridgeType(bridgeType);
    const needsBridge = mode !== "neveruse" && bridge === "none" && shouldAutoEnableSnowflake(documentLanguage());
    return { mode, bridge: needsBridge ? "snowflake" : bridge };
  },

  follow(show) {
    const report = (state: DaemonState | "NEVER", progress: number) =>
      show(statusOf(state, progress), progress > 0 && progress < 100 ? `Bootstrapped ${progress}%` : "");
    // a page that was reloaded or hidden may have missed events
    const requestStatus = () =>
      Tor.getStatus().then(
        ({ state, progress }) => report(state, progress),
        () => {},
      );
    watch([torService.state, torService.progress], ([state, progress]) => report(state, progress));
    useEventListener(document, "visibilitychange", () => document.visibilityState === "visible" && requestStatus());
    void requestStatus();
    return requestStatus;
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
    const stored = await askDesktop();
    if (!stored?.settingsPersisted || !stored.mode) return {};
    const { mode, useSnowFlake2 } = stored;
    return { mode, ...(typeof useSnowFlake2 === "boolean" && { bridge: useSnowFlake2 ? "snowflake" : "none" }) };
  },

  follow(show) {
    const report = (current?: DesktopTorStatus) => current && show(current.status, current.info ?? "");
    getDesktopBridge()?.onTorStatus?.(report);
    const requestStatus = () => askDesktop().then(report, () => {});
    useIntervalFn(requestStatus, POLL_INTERVAL_MS);
    return requestStatus;
  },
};

const askDesktop = async () =>
  await withTimeout(Promise.resolve(getDesktopBridge()?.torGetStatus?.()), RESPONSE_TIMEOUT_MS, "Tor status");

/** Only for shells that can run Tor. */
export const torHost: TorHost = isAndroid ? daemon : desktop;
