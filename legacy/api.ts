import { Api, Proxy16, ProxyNode, ProxyRequest, txidnodestorage } from "./client/api/index.ts";
import { isonline, sequence } from "./client/api/sequence.ts";

Object.assign(globalThis, { Api, Proxy16, ProxyNode, ProxyRequest, txidnodestorage, isonline, sequence });
