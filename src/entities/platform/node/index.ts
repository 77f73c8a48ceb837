/** The proxy and node client: `Api` keeps a list of platform proxies, each a `Proxy16`, and calls nodes through them. */
export { Api } from "./api";
export type { PlatformApp, ProxyMeta } from "./platformApp";
export { Proxy16, ProxyNode } from "./proxy16";
export { ProxyRequest, txidnodestorage } from "./proxyRequest";
