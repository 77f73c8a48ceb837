/** Data about the device and the application for a report. Unknown values are empty. */
import { readAppInfo, readDeviceFacts } from "#shared/native/deviceFacts";
import { isIOS, isNative, isTorCapable, platformName } from "#shared/native/platform";
import { anonymize } from "./anonymize";

export type BugReportEnvironment = Awaited<ReturnType<typeof gatherEnvironment>>;

const MEBIBYTE = 1024 ** 2;

/** Supported by some browsers only. */
const { connection } = navigator as { connection?: { effectiveType?: string; type?: string } };
const { memory } = performance as { memory?: { usedJSHeapSize: number; jsHeapSizeLimit: number } };

/** "45s", "3m 7s", "25h 1m" */
export function formatUptime(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  const minutes = Math.floor(seconds / 60);
  if (!minutes) return `${seconds}s`;
  return minutes < 60 ? `${minutes}m ${seconds % 60}s` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}

export const getNetworkType = (): string => connection?.effectiveType || connection?.type || "unknown";

export function getMemoryUsage(): string {
  if (!memory) return "n/a";
  return [memory.usedJSHeapSize, memory.jsHeapSizeLimit].map((bytes) => Math.round(bytes / MEBIBYTE)).join("/");
}

/** Without the exit address, since reports are public. */
async function readTorStatus(): Promise<string> {
  if (!isTorCapable) return "n/a";
  const { useTorStore } = await import("#features/transport/index");
  const tor = useTorStore();
  return tor.isEnabled ? tor.status : "disabled";
}

export async function gatherEnvironment(state: { matrixReady: boolean; route: string }) {
  const { userAgent } = navigator;
  const find = (pattern: RegExp) => pattern.exec(userAgent)?.[1].trim() ?? "";
  const app = await readAppInfo();
  const device = isNative ? await readDeviceFacts().catch(() => undefined) : undefined;
  const iosWebView = isIOS && device?.osVersion ? `WKWebView (iOS ${device.osVersion})` : "";
  return {
    platform: platformName,
    appVersion: app.version,
    buildNumber: app.build,
    webViewVersion: iosWebView || device?.webViewVersion || find(/Chrome\/([\d.]+)/),
    osVersion: device?.osVersion || find(/Android\s+([\d.]+)/) || find(/OS\s+([\d_]+)/).replaceAll("_", "."),
    deviceModel: anonymize(
      [device?.manufacturer, device?.model].filter(Boolean).join(" ") || find(/;\s*([^;]*) Build\//),
    ),
    screen: `${screen.width}×${screen.height} @${devicePixelRatio}x`,
    locale: navigator.language,
    networkType: getNetworkType(),
    torStatus: await readTorStatus(),
    matrixReady: state.matrixReady,
    currentRoute: state.route,
    uptime: formatUptime(performance.now()),
    memoryMb: getMemoryUsage(),
    userAgent: anonymize(userAgent),
  };
}
