/** The store "tor": the person's choice, and how Tor is. */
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

/** From the daemon's word that it is connected to the first look from outside. */
const SETTLING_MS = 3000;

export const useTorStore = defineStore("tor", () => {
  const storedBridge = useStoredValue<TorBridgeType>("tor_bridge_type", "none");
  const bridgeType = ref(storedBridge.value);
  const status = ref<TorStatus>("stopped");
  const info = ref("");
  const verifyResult = shallowRef<ExitCheck | null>(null);
  const isVerifying = ref(false);
  /** What the host has taken. Until that is the person's choice, it may still send directly what we hand it. */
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
  /** Whether requests can go through Tor. An old desktop shell does not tell how its Tor is. */
  const isReady = computed(() => {
    if (isAndroid) return torService.matrixBaseUrl !== "";
    return isAccepted() && (isConnected.value || !getDesktopBridge()?.torGetStatus);
  });

  const isAccepted = () => acceptedMode.value === torMode.value;

  function storeBridge(bridge: TorBridgeType): void {
    bridgeType.value = bridge;
    storedBridge.setLSValue(bridge);
  }

  function show(next: TorStatus, text = ""): void {
    [status.value, info.value] = [next, text];
  }

  function announceFailure(): void {
    show("failed");
    const text = translate(torMode.value === "always" ? "tor.initFailedAlways" : "tor.initFailed");
    useToast().toast(text, "error", 8000);
  }

  let lastHandedOver: TorMode | undefined;
  let askHost = () => {};

  /** The stored choice stays when the host refuses it: what must not leave directly then does not leave. */
  async function handOver(): Promise<void> {
    if (!isTorCapable) return;
    const mode = (lastHandedOver = torMode.value);
    acceptedMode.value = undefined;
    verifyResult.value = null;
    show(isEnabled.value ? "running" : "stopped");
    try {
      await torHost.configure(mode, bridgeType.value);
      if (mode !== torMode.value) return; // another choice has followed
      acceptedMode.value = mode;
      askHost();
    } catch (error) {
      console.warn("[TOR] The choice was refused:", error);
      if (isEnabled.value && mode === torMode.value) announceFailure();
    }
  }

  async function setMode(mode: TorMode): Promise<void> {
    const bridge = resolveBridgeOnEnable(torMode.value, mode, bridgeType.value, documentLanguage());
    storeTorMode(mode);
    storeBridge(bridge);
    await handOver();
  }

  async function setBridgeType(bridge: TorBridgeType): Promise<void> {
    storeBridge(bridge);
    if (isEnabled.value) await handOver();
  }

  const toggle = () => setMode(isEnabled.value ? "neveruse" : "auto");
  const toggleSnowflake = () => setBridgeType(isSnowflakeEnabled.value ? "none" : "snowflake");

  /** Runs the exit check; only the Android shell has one. */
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

  /** What the host has kept counts, but only the person takes "always" back. */
  function adopt({ mode, bridge }: TorChoice): void {
    if (mode && torMode.value !== "always") storeTorMode(mode);
    if (bridge) storeBridge(bridge);
  }

  /** Never fails: without word from its shell the application starts all the same, and the mode decides what leaves. */
  async function init(): Promise<void> {
    if (!isTorCapable) return;
    traffic.follow();
    try {
      adopt(await torHost.readChoice());
    } catch (error) {
      console.warn("[TOR] The shell does not tell its settings:", error);
      if (isEnabled.value) show("failed");
    }
    monitoring.run(() => {
      askHost = torHost.follow((next, text) => {
        if (!isEnabled.value || (!isAndroid && !isAccepted())) return;
        if (next !== "stopped" || status.value !== "failed") show(next, text); // a start that failed has stopped, too
      });
      onScopeDispose(
        onNetworkChange(({ connected }) => {
          if (connected && isEnabled.value && status.value === "failed") void handOver();
        }),
      );
      watch(torMode, (mode) => mode !== lastHandedOver && handOver()); // chosen in another window
      watch(torService.initFailed, (failed) => failed && announceFailure());
      watch(isConnected, (connected, _, onCleanup) => {
        if (!connected || !isAndroid) return;
        const timer = setTimeout(() => !isVerifying.value && verify(3, 5000), SETTLING_MS);
        onCleanup(() => clearTimeout(timer));
      });
    });
    if (!isAndroid) void handOver(); // the phone's daemon starts later, with the choice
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
