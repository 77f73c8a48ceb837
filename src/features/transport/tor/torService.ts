/**
 * Starts, configures and stops the Tor daemon of the Android shell, and reports its state. On other platforms these functions
 * do nothing. The desktop shell runs its own Tor.
 */
import { computed, readonly, ref } from "vue";
import { isAndroid, isIOS } from "#shared/native/platform";
import type { TorMode } from "#shared/native/torChoice";
import { Tor, type DaemonState, type NativeBridgeType } from "#shared/native/torPlugins";
import { TOR_HTTP_PROXY_HOST } from "#shared/native/torRules";

export interface DaemonChoice {
  mode: TorMode;
  bridgeType?: NativeBridgeType;
}

export interface ExitCheck {
  isTor: boolean;
  /** The public IP address. */
  ip: string;
  error?: string;
}

const CHECK_INTERVAL_MS = 2000;
const START_TIMEOUT_MS = 120_000;
/** Time without progress after which the start fails. Snowflake needs longer to find a proxy. */
const STALL_TIMEOUT_MS = { NONE: 25_000, SNOWFLAKE: 60_000 };

const isReady = ref(false);
const progress = ref(0);
const state = ref<DaemonState | "NEVER">("STOPPED");
const proxyPort = ref(0);
const initFailed = ref(false);
const mode = ref<TorMode>("neveruse");
const bridgeType = ref<NativeBridgeType>("NONE");
const matrixBaseUrl = computed(() =>
  isAndroid && isReady.value && proxyPort.value ? `http://${TOR_HTTP_PROXY_HOST}:${proxyPort.value}` : "",
);

function setChoice(choice: DaemonChoice): void {
  mode.value = choice.mode;
  bridgeType.value = choice.bridgeType ?? bridgeType.value;
}

let listening: Promise<unknown> | undefined;

async function ensureListeners(): Promise<void> {
  if (!isAndroid) return;
  listening ??= Promise.all([
    Tor.addListener("bootstrapProgress", (event) => void (progress.value = event.progress)),
    Tor.addListener("stateChanged", (event) => {
      state.value = event.state;
      isReady.value = event.state === "RUNNING";
    }),
  ]);
  await listening;
}

async function startDaemon(): Promise<void> {
  const { proxyPort: port } = await Tor.startDaemon({ mode: mode.value, bridgeType: bridgeType.value });
  if (mode.value === "neveruse") return; // disabled meanwhile
  proxyPort.value = port;
  isReady.value = true;
}

function clearDaemon(): void {
  isReady.value = false;
  proxyPort.value = 0;
}

/** Resolves when the daemon is ready. Rejects after a timeout or when the progress stalls. */
async function startWithTimeout(): Promise<void> {
  await ensureListeners();
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const stallLimit = STALL_TIMEOUT_MS[bridgeType.value];
  const startedAt = Date.now();
  let maxPercent = 0;
  let progressedAt = startedAt;
  const timer = setInterval(() => {
    const now = Date.now();
    const percent = progress.value;
    if (isReady.value) return resolve();
    if (percent > maxPercent) {
      maxPercent = percent;
      progressedAt = now;
    }
    if (now - startedAt > START_TIMEOUT_MS)
      reject(new Error(`Tor init timed out after 120s (bootstrap at ${percent}%)`));
    else if (now - progressedAt > stallLimit && percent > 0 && percent < 100)
      reject(new Error(`Tor bootstrap stalled at ${percent}% (no progress for ${stallLimit / 1000}s)`));
  }, CHECK_INTERVAL_MS);
  startDaemon().then(resolve, reject);
  await promise.finally(() => clearInterval(timer));
}

export const torService = {
  isReady: readonly(isReady),
  progress: readonly(progress),
  state: readonly(state),
  initFailed: readonly(initFailed),
  mode: readonly(mode),
  bridgeType: readonly(bridgeType),
  proxyPort: readonly(proxyPort),

  /** URL of the local proxy, or empty. */
  get matrixBaseUrl(): string {
    return matrixBaseUrl.value;
  },

  ensureListeners,

  /** Resolves when the daemon is ready, or stopped in the mode "neveruse". */
  async init(mode: TorMode = "always", bridgeType: NativeBridgeType = "NONE"): Promise<void> {
    if (!isAndroid) return torService.initBackground({ mode });
    setChoice({ mode, bridgeType });
    await ensureListeners();
    if (mode !== "neveruse") return startDaemon();
    await Tor.stopDaemon();
    clearDaemon();
  },

  /** Starts the daemon without waiting. `isReady` and `initFailed` show the result. */
  initBackground(choice: DaemonChoice): void {
    if (!isAndroid) {
      isReady.value = true;
      if (isIOS) state.value = "NEVER";
      return;
    }
    setChoice(choice);
    initFailed.value = false;
    startWithTimeout().then(
      () => console.info("[TOR] Background init succeeded bridge=", bridgeType.value),
      (error: Error) => {
        console.warn("[TOR] Background init failed:", error.message);
        initFailed.value = true;
      },
    );
  },

  /** Applies new settings, and starts the daemon if it is not running, since only the start returns the port. */
  async reconfigure(choice: DaemonChoice): Promise<void> {
    if (!isAndroid) return;
    setChoice(choice);
    await Tor.configure({ mode: mode.value, bridgeType: bridgeType.value });
    if (mode.value === "neveruse") clearDaemon();
    else if (!proxyPort.value) {
      initFailed.value = false;
      await startWithTimeout();
    }
  },

  async stop(): Promise<void> {
    if (!isAndroid) return;
    await Tor.stopDaemon();
    clearDaemon();
    mode.value = "neveruse";
  },

  /** The daemon's current settings. */
  async getSettings(): Promise<Required<DaemonChoice> & { isReady: boolean }> {
    if (!isAndroid) return { mode: "neveruse", bridgeType: "NONE", isReady: false };
    const settings = await Tor.getSettings();
    if (settings.mode === "neveruse" || settings.mode === "never") mode.value = "neveruse";
    else mode.value = settings.mode === "auto" ? "auto" : "always";
    bridgeType.value = settings.bridgeType;
    isReady.value = settings.isReady;
    return { mode: mode.value, bridgeType: bridgeType.value, isReady: isReady.value };
  },

  /** Whether the daemon would send a request to this URL through Tor. False while it is not ready. */
  async isUseWithTor(url: string): Promise<boolean> {
    if (!matrixBaseUrl.value || mode.value === "neveruse") return false;
    return await Tor.isUseWithTor({ url }).then(
      ({ redirect }) => redirect,
      () => false,
    );
  },

  /** Checks the connection with an external service through Tor. */
  async verify(): Promise<ExitCheck> {
    if (isIOS) return { isTor: false, ip: "", error: "tor_disabled_on_ios" };
    const nothing = { isTor: false, ip: "" };
    if (!isAndroid || !isReady.value) return nothing;
    return await Tor.verifyTor().then(
      ({ isTor, ip = "" }) => ({ isTor, ip }),
      () => nothing,
    );
  },

  async clearCache(): Promise<void> {
    if (isAndroid) await Tor.clearTorCache();
  },
};
