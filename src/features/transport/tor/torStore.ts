/** The store "tor" with the user's settings and the status of Tor. */
import { defineStore } from "pinia";
import { computed, effectScope, onScopeDispose, ref, shallowRef, watch } from "vue";
import { translate } from "#shared/i18n/index";
import { onNetworkChange } from "#shared/lib/page/connectivity";
import { useStoredValue } from "#shared/lib/storage/storedValue";
import { sleep } from "#shared/lib/async/timeout";
import { useToast } from "#shared/lib/page/toast";
import { getDesktopBridge } from "#shared/native/desktop";
import { isAndroid, isTorCapable } from "#shared/native/platform";
import { storeTorMode, torMode, type TorMode, type TorStatus } from "#shared/native/torChoice";
import { documentLanguage, resolveBridgeOnEnable, type TorBridgeType } from "#shared/native/torRules";
import { torHost, type TorChoice } from "./torHost";
import { torService, type ExitCheck } from "./torService";
import { useTraffic } from "./traffic";

/** Delay between the daemon's connection and the first check of the public address. */
const VERIFY_DELAY_MS = 3000;

export const useTorStore = defineStore("tor", () => {
  const storedBridge = useStoredValue<TorBridgeType>("tor_bridge_type", "none");
  const bridgeType = ref(storedBridge.value);
  const status = ref<TorStatus>("stopped");
  const info = ref("");
  const verifyResult = shallowRef<ExitCheck | null>(null);
  const isVerifying = ref(false);
  /**
   * The mode that the host has applied. While it differs from the user's choice, the host may still send requests directly.
   */
  const acceptedMode = ref<TorMode>();
  const traffic = useTraffic();

  const isConnected = computed(() => status.value === "started");
  const isConnecting = computed(() => status.value === "running" || status.value === "install");
  const isEnabled = computed(() => torMode.value !== "neveruse");
  const isSnowflakeEnabled = computed(() => bridgeType.value === "snowflake");
  const hintState = computed(() => {
    if (!isEnabled.value) return "off";
    if (status.value === "failed") return "failed";
    return isConnected.value && !isVerifying.value ? "on" : "loading";
  });
  /** Whether requests can be sent through Tor. Old desktop shells don't report their status. */
  const isReady = computed(() => {
    if (isAndroid) return torService.matrixBaseUrl !== "";
    return isAccepted() && (isConnected.value || !getDesktopBridge()?.torGetStatus);
  });

  const isAccepted = () => acceptedMode.value === torMode.value;

  function storeBridge(bridge: TorBridgeType): void {
    bridgeType.value = bridge;
    storedBridge.setLSValue(bridge);
  }

  function setStatus(next: TorStatus, text = ""): void {
    status.value = next;
    info.value = text;
  }

  function announceFailure(): void {
    setStatus("failed");
    const text = translate(torMode.value === "always" ? "tor.initFailedAlways" : "tor.initFailed");
    useToast().toast(text, "error", 8000);
  }

  let lastAppliedMode: TorMode | undefined;
  let requestStatus = () => {};

  /** Tells the host what the user has chosen. If it refuses, the choice stays: requests that need Tor are blocked then. */
  async function applyToHost(): Promise<void> {
    if (!isTorCapable) return;
    const mode = torMode.value;
    lastAppliedMode = mode;
    acceptedMode.value = undefined;
    verifyResult.value = null;
    setStatus(isEnabled.value ? "running" : "stopped");
    try {
      await torHost.configure(mode, bridgeType.value);
      if (mode !== torMode.value) return; // the user has changed the mode meanwhile
      acceptedMode.value = mode;
      requestStatus();
    } catch (error) {
      console.warn("[TOR] The choice was refused:", error);
      if (isEnabled.value && mode === torMode.value) announceFailure();
    }
  }

  async function setMode(mode: TorMode): Promise<void> {
    const bridge = resolveBridgeOnEnable(torMode.value, mode, bridgeType.value, documentLanguage());
    storeTorMode(mode);
    storeBridge(bridge);
    await applyToHost();
  }

  async function setBridgeType(bridge: TorBridgeType): Promise<void> {
    storeBridge(bridge);
    if (isEnabled.value) await applyToHost();
  }

  const toggle = () => setMode(isEnabled.value ? "neveruse" : "auto");
  const toggleSnowflake = () => setBridgeType(isSnowflakeEnabled.value ? "none" : "snowflake");

  /** Checks the public address. Only supported by the Android shell. */
  async function verify(tries = 3, pauseMs = 3000): Promise<void> {
    if (!isAndroid) return;
    isVerifying.value = true;
    verifyResult.value = null;
    let result = await torService.verify();
    for (let left = tries - 1; left > 0 && !(result.isTor && result.ip); left--) {
      await sleep(pauseMs);
      result = await torService.verify();
    }
    verifyResult.value = result;
    isVerifying.value = false;
  }

  // Following the host

  const monitoring = effectScope(true);

  /** Takes over the host's stored settings, except that only the user can change the mode "always". */
  function adoptSettings({ mode, bridge }: TorChoice): void {
    if (mode && torMode.value !== "always") storeTorMode(mode);
    if (bridge) storeBridge(bridge);
  }

  /**
   * Never rejects: the application also starts with an unresponsive shell, and the mode decides which requests are allowed.
   */
  async function init(): Promise<void> {
    if (!isTorCapable) return;
    traffic.follow();
    try {
      adoptSettings(await torHost.readChoice());
    } catch (error) {
      console.warn("[TOR] The shell does not report its settings:", error);
      if (isEnabled.value) setStatus("failed");
    }
    monitoring.run(() => {
      requestStatus = torHost.follow((next, text) => {
        if (!isEnabled.value || (!isAndroid && !isAccepted())) return;
        if (next === "stopped" && status.value === "failed") return; // the host reports "stopped" after a failed start
        setStatus(next, text);
      });
      onScopeDispose(
        onNetworkChange(({ connected }) => {
          if (connected && isEnabled.value && status.value === "failed") void applyToHost();
        }),
      );
      watch(torMode, (mode) => mode !== lastAppliedMode && applyToHost()); // changed in another window
      watch(torService.initFailed, (failed) => failed && announceFailure());
      watch(isConnected, (connected, _, onCleanup) => {
        if (!connected || !isAndroid) return;
        const timer = setTimeout(() => !isVerifying.value && verify(3, 5000), VERIFY_DELAY_MS);
        onCleanup(() => clearTimeout(timer));
      });
    });
    if (!isAndroid) void applyToHost(); // the phone's daemon gets the settings when it starts
  }

  function stopTorMonitoring(): void {
    monitoring.stop();
    traffic.stop();
  }

  return {
    mode: torMode,
    bridgeType,
    status,
    info,
    networkStats: traffic.networkStats,
    requestFlash: traffic.requestFlash,
    verifyResult,
    isVerifying,
    isConnected,
    isConnecting,
    isEnabled,
    isSnowflakeEnabled,
    isReady,
    hintState,
    setMode,
    setBridgeType,
    toggle,
    toggleSnowflake,
    verify,
    init,
    stopTorMonitoring,
  };
});
