/** Publishes the client for the platform's nodes and proxies. */
import { Api, Proxy16, ProxyNode, ProxyRequest, txidnodestorage } from "#entities/platform/node/index";
import { isonline, sequence } from "#entities/platform/node/legacyHelpers";

Object.assign(globalThis, { Api, Proxy16, ProxyNode, ProxyRequest, txidnodestorage, isonline, sequence });
