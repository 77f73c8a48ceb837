/** How far the page has started. The boot screen shows it; every change but `reset` is ignored once the boot has ended. */
import { reactive, readonly } from "vue";

export type BootStep = "scripts" | "tor" | "auth" | "matrix" | "sync" | "ready";
export type BootErrorKind = "generic" | "matrix-unreachable" | "settings";

const fresh = () => ({
  state: "booting" as "booting" | "ready" | "error",
  currentStep: "scripts" as BootStep,
  error: null as string | null,
  errorKind: null as BootErrorKind | null,
});

const status = reactive(fresh());
const bootStart = performance.now();
let stepStart = bootStart;

const since = (start: number) => `${Math.round(performance.now() - start)}ms`;
const stepDone = () => `[BOOT] ${status.currentStep} done in ${since(stepStart)}`;

function setStep(next: BootStep): void {
  if (status.state !== "booting") return;
  console.info(`${stepDone()} → ${next}`);
  status.currentStep = next;
  stepStart = performance.now();
}

function setReady(): void {
  if (status.state !== "booting") return;
  console.info(stepDone());
  console.info(`[BOOT] ✓ App ready (total ${since(bootStart)})`);
  Object.assign(status, { state: "ready", currentStep: "ready" });
}

function setError(message: string, kind: BootErrorKind = "generic"): void {
  if (status.state !== "booting") return;
  console.error(`[BOOT] ✗ Error at step "${status.currentStep}" (${kind}): ${message}`);
  Object.assign(status, { state: "error", error: message, errorKind: kind });
}

function reset(): void {
  Object.assign(status, fresh());
  stepStart = performance.now();
}

export const bootStatus = readonly(Object.assign(status, { setStep, setReady, setError, reset }));
