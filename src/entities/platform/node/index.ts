/** The proxy and node client: `Api` keeps a list of platform proxies, each a `Proxy16`, and calls nodes through them. */
export { Api } from "./api.ts";
export type { PlatformApp, ProxyMeta } from "./platformApp.ts";
export { Proxy16, ProxyNode } from "./proxy16.ts";
export { ProxyRequest, txidnodestorage } from "./proxyRequest.ts";
