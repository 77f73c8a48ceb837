/** Simple HTTP requests, and information about the device's connection. */
import { sleep } from "#shared/lib/async/timeout";

interface Connection {
  downlinkMax?: number | null;
  bandwidth?: number | null;
  type?: string;
}
const connection = () => {
  const device = globalThis.navigator as unknown as Record<string, Connection | undefined>;
  return device?.connection ?? device?.mozConnection ?? device?.webkitConnection;
};

/** Returns the body even if the status is an error. */
export const simpleRequest = async (url: string): Promise<string> => (await fetch(url)).text();

async function fetchFile(url: string, typeOf: (header: string) => string): Promise<{ data: Blob }> {
  try {
    const response = await fetch(url);
    const type = typeOf(response.headers.get("content-type") ?? "");
    return { data: new Blob([await response.arrayBuffer()], { type }) };
  } catch (error) {
    throw new Error("Local request failed", { cause: error });
  }
}
export const fetchLocal = (address: string) => fetchFile(address, (type) => type);
/** Removes the character set from the file's type. */
export const fetchLocalAppCopy = (address: string) => fetchFile(address, (type) => type.replace(" charset=UTF-8", ""));

/** Names of connection types in the phone shell's plugin, and the ones that pages expect. */
const CONNECTION_TYPES = new Map([
  ["unknown", "UNKNOWN"],
  ["ethernet", "ETHERNET"],
  ["wifi", "WIFI"],
  ["2g", "2G"],
  ["3g", "3G"],
  ["4g", "4G"],
  ["cellular", "CELL"],
  ["none", "NONE"],
]);

export function checkConnection(): string | undefined {
  if (!globalThis.window) return undefined;
  const { type } = connection() ?? {};
  return type && "cordova" in globalThis ? CONNECTION_TYPES.get(type) : (type ?? "");
}

/** In megabits per second. */
const TYPICAL_SPEEDS = new Map([
  ["none", 0],
  ["2g", 0.134],
  ["bluetooth", 2],
  ["cellular", 2],
  ["3g", 8.95],
  ["4g", 100],
  ["ethernet", 550],
  ["wifi", 600],
]);

/** In megabits per second. */
export function connectionSpeed(): number | false {
  const current = connection();
  if (!current) return false;
  const { downlinkMax, bandwidth, type = "" } = current;
  if ("downlinkMax" in current) return (Number.isFinite(downlinkMax) && downlinkMax) || false;
  if ("bandwidth" in current) return bandwidth ? bandwidth * 8 : false;
  return TYPICAL_SPEEDS.get(type) ?? false;
}

export const waitPromise = (time: number): Promise<void> => sleep(time);
