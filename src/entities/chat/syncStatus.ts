/**
 * Whether the chat is connected and up to date. `rawStatus` is what the Matrix client and the network report. Screens show
 * `displayStatus`, which ignores short interruptions and doesn't flicker. There is one status per page.
 */
import { computed, effectScope, readonly, ref, watch } from "vue";
import { useTranslator, type TextKey } from "#shared/i18n/index";
import { onNetworkChange } from "#shared/lib/page/connectivity";
import { Timers } from "#shared/lib/async/timers";

type Problem = "offline" | "connecting" | "catching_up" | "error";
export type RawSyncStatus = Problem | "syncing" | "up_to_date";
export type DisplaySyncStatus = Problem | "up_to_date" | "idle";

export const BANNER_SHOW_DELAY_MS: Record<Problem, number> = {
  offline: 0,
  error: 0,
  connecting: 1500,
  catching_up: 1500,
};
export const MIN_BANNER_VISIBLE_MS = 600;
export const SAFETY_RESET_MS = 30_000;

export const isProblemStatus = (status: RawSyncStatus | DisplaySyncStatus): status is Problem =>
  status in BANNER_SHOW_DELAY_MS;

/** By state of the Matrix client. "CATCHUP" follows the first response after a failure, "SYNCING" every response. */
const CLIENT_STATUS: Record<string, RawSyncStatus | undefined> = {
  PREPARED: "up_to_date",
  SYNCING: "syncing",
  CATCHUP: "catching_up",
  RECONNECTING: "connecting",
  ERROR: "error",
  STOPPED: "error",
};

const TEXTS: Record<DisplaySyncStatus, { key?: TextKey; variant: "info" | "success" | "warning" | "error" }> = {
  offline: { key: "sync.offline", variant: "warning" },
  connecting: { key: "sync.connecting", variant: "warning" },
  catching_up: { key: "sync.catchingUp", variant: "info" },
  up_to_date: { key: "sync.upToDate", variant: "success" },
  error: { key: "sync.error", variant: "error" },
  idle: { variant: "info" },
};

const rawStatus = ref<RawSyncStatus>("connecting");
const displayStatus = ref<DisplaySyncStatus>("idle");
const timers = new Timers();
let shownAt = 0;
let isStarted = false;

/** Called with each sync state that the Matrix client reports. */
export function reportSyncState(state: string): void {
  const status = navigator.onLine ? CLIENT_STATUS[state] : "offline";
  if (!status) return;
  rawStatus.value = status;
  if (!isProblemStatus(status)) timers.clear("safety");
  else if (!timers.isRunning("safety")) timers.start("safety", SAFETY_RESET_MS, resetStaleStatus);
}

/** The client may stop reporting, and "Updating..." must not stay forever. "offline" and "error" do stay. */
function resetStaleStatus(): void {
  if (rawStatus.value === "connecting" || rawStatus.value === "catching_up") rawStatus.value = "up_to_date";
}

function showProblem(problem: Problem): void {
  timers.clear("hide");
  if (isProblemStatus(displayStatus.value)) {
    displayStatus.value = problem;
    return;
  }
  timers.start("show", BANNER_SHOW_DELAY_MS[problem], () => {
    displayStatus.value = problem;
    shownAt = Date.now();
  });
}

function hideProblem(): void {
  timers.clear("show");
  if (!isProblemStatus(displayStatus.value)) return;
  timers.start("hide", Math.max(0, MIN_BANNER_VISIBLE_MS - (Date.now() - shownAt)), () => {
    displayStatus.value = "up_to_date";
    timers.start("idle", 0, () => (displayStatus.value = "idle"));
  });
}

const updateDisplay = (status: RawSyncStatus) => (isProblemStatus(status) ? showProblem(status) : hideProblem());

function start(): void {
  if (isStarted) return;
  isStarted = true;
  // in a detached scope, since the first component that uses this may be unmounted
  effectScope(true).run(() => watch(rawStatus, updateDisplay, { flush: "sync", immediate: true }));
  onNetworkChange(({ connected }) => {
    if (!connected) rawStatus.value = "offline";
    else if (rawStatus.value === "offline") rawStatus.value = "connecting";
  });
}

export function useSyncStatus() {
  start();
  const { t } = useTranslator();
  return {
    rawStatus: readonly(rawStatus),
    displayStatus: readonly(displayStatus),
    showBanner: computed(() => displayStatus.value !== "idle"),
    bannerText: computed(() => {
      const { key } = TEXTS[displayStatus.value];
      return key ? t(key) : "";
    }),
    bannerVariant: computed(() => TEXTS[displayStatus.value].variant),
  };
}
