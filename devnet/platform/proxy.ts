/**
 * A proxy of the platform, with its HTTP interface and notification socket. All proxies serve the same chain. Each has a node of
 * its own, but a call can request another one.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import type { PlatformProxy } from "#shared/config/settings";
import { preview } from "../homeserver/preview.ts";
import { openServer, type LocalServer } from "../localServer.ts";
import type { Block, Chain } from "./chain.ts";
import type { CallLog } from "./callLog.ts";
import type { Faults } from "./faults.ts";
import { INTERNAL_ERROR, MalformedCall, NODE_BUSY, NodeError, ProxyError, UNKNOWN_METHOD } from "./errors.ts";
import { allowAnyOrigin, readText, sendJson } from "./http.ts";
import { callNode, isNodeMethod } from "./nodeMethods.ts";
import { NotificationSocket } from "./notificationSocket.ts";
import type { Registration } from "./registration.ts";
import { isExpired, SCOPE, SESSION, signatureProblem } from "./signatures.ts";

/** Shared by all proxies of a network. */
export interface Network {
  chain: Chain;
  registration: Registration;
  faults: Faults;
  log: CallLog;
  /** Keys of all nodes, and of those that are stopped. */
  nodes: string[];
  stoppedNodes: Set<string>;
}

type Body = Record<string, any>; // a request's JSON; each path checks the fields that it reads

const SIGNED = ["info", "captcha", "makecaptcha", "free/balance"];

export class Proxy {
  readonly node: string;
  /** Functions that falsify the data returned by this proxy, by node method or path. */
  readonly lies = new Map<string, (answer: any, parameters: any) => unknown>();
  readonly #network: Network;
  #http!: LocalServer;
  #socketServer!: LocalServer;
  #notifications!: NotificationSocket;

  private constructor(network: Network, node: string) {
    this.#network = network;
    this.node = node;
  }

  static async open(network: Network, node: string, ports: { port?: number; wss?: number } = {}): Promise<Proxy> {
    const proxy = new Proxy(network, node);
    proxy.#http = await openServer(ports.port, (request, response) => void proxy.#answer(request, response));
    proxy.#http.server.maxRequestsPerSocket = 1; // else clients would reuse dead connections after a restart
    proxy.#socketServer = await openServer(ports.wss);
    proxy.#notifications = new NotificationSocket(proxy.#socketServer.server, network, node);
    return proxy;
  }

  get address(): PlatformProxy {
    return { host: "127.0.0.1", port: this.#http.port, wss: this.#socketServer.port, secure: false };
  }

  async start(): Promise<void> {
    await Promise.all([this.#http.start(), this.#socketServer.start()]);
  }

  async stop(): Promise<void> {
    this.#notifications.drop();
    await Promise.all([this.#http.stop(), this.#socketServer.stop()]);
  }

  dropSockets = () => this.#notifications.drop();
  sendBlock = (block: Block) => this.#notifications.sendBlock(block);
  notify = (address: string, message: object) => this.#notifications.notify(address, message);

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (allowAnyOrigin(request, response)) return;
    const path = request.url!.split("?")[0].slice(1);
    const method = /^rpc(?:-ex)?\/(.+)$/.exec(path)?.[1];
    const { faults, log } = this.#network;
    try {
      const body = await readBody(request, path);
      log.received({ node: this.node, call: method ?? path, body });
      if (await faults.apply(method ?? path, response)) return;
      const node = method ? this.#nodeFor(body) : this.node;
      const data = await (method ? this.#callNode(method, body, node) : this.#callProxy(path, body));
      const lie = this.lies.get(method ?? path);
      sendJson(response, 200, { data: lie ? await lie(data, body.parameters) : data, node });
    } catch (error) {
      const { message, stack } = error as Error;
      if (error instanceof MalformedCall) log.warn(`${path}: ${message}`);
      else if (!(error instanceof NodeError || error instanceof ProxyError)) log.warn(`${path}: ${stack}`);
      // errors of a node always have a code: without one, the client would retry the call
      const code = error instanceof NodeError ? error.code : INTERNAL_ERROR;
      sendJson(response, 500, { error: method ? { code, message } : message });
    }
  }

  #nodeFor(body: Body): string {
    const node = body.options?.node ?? this.node;
    const { nodes, stoppedNodes } = this.#network;
    if (!nodes.includes(node) || stoppedNodes.has(node)) throw new NodeError(NODE_BUSY, `node ${node} does not answer`);
    return node;
  }

  #callNode(method: string, body: Body, node: string): unknown {
    if (!isNodeMethod(method)) {
      this.#network.log.unknown(`rpc/${method}`);
      throw new NodeError(UNKNOWN_METHOD, `Method not found: ${method}`);
    }
    if (body.method !== method) throw new MalformedCall(`the body names another method: ${body.method}`);
    if (!Array.isArray(body.parameters)) throw new MalformedCall("parameters must be a list");
    if (body.signature) throw new MalformedCall("node calls are not signed");
    return callNode(method, { chain: this.#network.chain, parameters: body.parameters, node });
  }

  #callProxy(path: string, body: Body): unknown {
    const { chain, registration, log } = this.#network;
    if (SIGNED.includes(path)) this.#checkSignature(path, body);
    if (path === "ping") return { session: SESSION, height: chain.height, node: this.node };
    if (path === "nodes/select") return { node: { key: body.fixed || this.#nodeInsteadOf("") } };
    if (path === "nodes/canchange") return { node: { key: this.#nodeInsteadOf(body.node) } };
    if (path === "info") {
      const wallet = { addresses: { registration: { ready: true, unspents: 100 } } };
      const firebase = { useNotifications: false, inited: false };
      return { info: { wallet, captcha: { hexCaptcha: false }, firebase } };
    }
    if (path === "captcha") return registration.createCaptcha(body.captcha);
    if (path === "makecaptcha") return registration.solve(body.captcha, body.text);
    if (path === "free/balance") {
      if (body.address !== body.signature.address) throw new MalformedCall("coins are asked for another address");
      if (!["registration", "balance"].includes(body.key)) throw new MalformedCall(`unknown purpose ${body.key}`);
      return registration.pay(body.address, body.captcha);
    }
    if (path === "urlPreview") return linkPreview(String(body.url));
    if (path === "peertubeserversList") return { archivedPeertubeServers: [] };
    log.unknown(path);
    throw new ProxyError(`unknown path ${path}`);
  }

  /** This proxy's own node if it is running, else another one. Returns the failed node if no other is running. */
  #nodeInsteadOf(failed: string): string {
    const { nodes, stoppedNodes } = this.#network;
    return [this.node, ...nodes].find((node) => node !== failed && !stoppedNodes.has(node)) ?? failed;
  }

  /** For `info` the signature is optional, but must be valid. */
  #checkSignature(path: string, { signature }: Body): void {
    if (path === "info" && !signature) return;
    const { log } = this.#network;
    const problem = signatureProblem(signature, [SCOPE, SESSION]);
    if (problem) {
      log.warn(`${path}: ${problem}`);
      throw new ProxyError("signature");
    }
    if (isExpired(signature)) log.warn(`${path}: expired signature`);
  }
}

/** All requests are POST with a JSON object, except that the list of archived video servers can also be requested with GET. */
async function readBody(request: IncomingMessage, path: string): Promise<Body> {
  if (request.method === "GET" && path === "peertubeserversList") return {};
  if (request.method !== "POST") throw new MalformedCall(`${request.method} is not allowed`);
  if (!request.headers["content-type"]?.startsWith("application/json")) throw new MalformedCall("expected a JSON body");
  try {
    const body: unknown = JSON.parse(await readText(request));
    if (typeof body === "object" && body !== null && !Array.isArray(body)) return body;
  } catch {
    // the same error as for JSON that is not an object
  }
  throw new MalformedCall("the body is no JSON object");
}

async function linkPreview(address: string) {
  const fields = await preview(address, () => "").catch((error: unknown) => {
    throw new ProxyError(String(error));
  });
  const named = Object.entries(fields).flatMap(([name, value]) => (value ? [[name.replace("og:", ""), value]] : []));
  return { og: Object.fromEntries(named) };
}
