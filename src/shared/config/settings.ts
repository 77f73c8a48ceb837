/**
 * Everything that ties a built page to one network: hosts, ports, keys and public constants.
 *
 * `public/settings.js` runs before the application and may set any of these on `globalThis.settings`; what it leaves out
 * keeps the default below. Servers are named by host (https and wss are meant) or by a full URL.
 */
export interface PlatformProxy {
  host: string;
  /** Port of the HTTP interface. */
  port: number;
  /** Port of the notification socket. */
  wss: number;
  /** Set to false for a proxy that speaks plain http and ws (a local network). */
  secure?: boolean;
}

export interface Settings {
  /** Home server whose name all user ids carry. */
  matrixHost: string;
  /** Further addresses of the same home server, tried when the first fails. */
  matrixMirrors: string[];
  /** Name in user ids ("@user:NAME"), when it is not the host of `matrixHost`. */
  matrixServerName: string;
  /** The platform's proxies, in order of preference. */
  proxies: PlatformProxy[];
}

const defaults: Settings = {
  matrixHost: "matrix.kavro.example",
  matrixMirrors: ["matrix-mirror.kavro.example"],
  matrixServerName: "",
  proxies: [
    { host: "proxy1.halvora.example", port: 8899, wss: 8099 },
    { host: "proxy2.halvora.example", port: 8899, wss: 8099 },
  ],
};

declare global {
  var settings: Partial<Settings> | undefined;
}

export const settings: Settings = { ...defaults, ...globalThis.settings };

/** The base URL of a server given by host or by full URL, without a slash at the end. */
export function serverUrl(server: string, scheme: "https" | "wss" = "https"): string {
  return (/^\w+:\/\//.test(server) ? server : `${scheme}://${server}`).replace(/\/+$/, "");
}
