import { Api, Proxy16, ProxyNode, ProxyRequest, txidnodestorage } from "../src/entities/platform/node/index.ts";
import { isonline, sequence } from "../src/entities/platform/node/sequence.ts";

Object.assign(globalThis, { Api, Proxy16, ProxyNode, ProxyRequest, txidnodestorage, isonline, sequence });
