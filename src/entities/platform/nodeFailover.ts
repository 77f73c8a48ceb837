/**
 * Calls nodes through the proxies without the older client's scripts: a fallback for their node client, `legacy.Api`, when
 * the messenger searches for people or fetches the height of the chain. The proxy that responded last is tried first, and
 * one that has failed is tried last for a while. Except for `NodeCall.node`, a "node" in the names below is a proxy's URL.
 */
import { settings, type PlatformProxy } from "#shared/config/settings";

const REQUEST_TIMEOUT_MS = 10_000;
const CUT_OFF_MS = 30_000;
/** 0 stands for no response. */
const RETRYABLE_STATUSES = new Set([0, 429, 502, 503, 504]);

export interface NodeCall {
  method: string;
  parameters?: unknown[];
  /** Key of the node to use. */
  node?: string;
  /** Base URLs to use in place of the configured ones. */
  nodes?: string[];
}

export const toProxyUrls = (proxies: PlatformProxy[]): string[] =>
  proxies.map(({ host, port, secure }) => `${secure === false ? "http" : "https"}://${host}:${port}`);

let configuredNodeUrls: string[] = [];
let nodeStartIndex = 0;
const nodeCutoffUntil = new Map<string, number>();

export function configureNodes(proxies: PlatformProxy[] | undefined): void {
  configuredNodeUrls = toProxyUrls(proxies?.length ? proxies : settings.proxies.slice(0, 1));
}

/**
 * Healthy proxies first, starting with the one that responded last. Then those that have failed, the longest ago first.
 */
function orderNodes(nodes: string[], now: number): string[] {
  const start = nodeStartIndex % nodes.length;
  const rotated = [...nodes.slice(start), ...nodes.slice(0, start)];
  const cutoff = (node: string) => nodeCutoffUntil.get(node) ?? 0;
  return [
    ...rotated.filter((node) => cutoff(node) <= now),
    ...rotated.filter((node) => cutoff(node) > now).sort((a, b) => cutoff(a) - cutoff(b)),
  ];
}

function cutOffNode(node: string, now: number): void {
  nodeCutoffUntil.set(node, now + CUT_OFF_MS);
  console.warn(`[node-failover] ${node} cut off for ${CUT_OFF_MS / 1000}s`);
}

/** The timeout includes the body. */
async function post(url: string, body: string): Promise<{ status: number; text: string }> {
  const headers = { "Content-Type": "application/json" };
  const response = await fetch(url, { method: "POST", headers, body, signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) });
  return { status: response.status, text: await response.text() };
}

/**
 * Returns the JSON response of the first proxy that succeeds. Throws when none does, or when one refuses the call for
 * good.
 */
export async function callNodeWithFailover({ method, parameters = [], node, nodes }: NodeCall): Promise<unknown> {
  const urls = nodes ?? (configuredNodeUrls.length ? configuredNodeUrls : toProxyUrls(settings.proxies.slice(0, 1)));
  if (!urls.length) throw new Error("[node-failover] no Halvora nodes configured");

  const path = `/rpc/${method}`;
  const body = JSON.stringify({ method, parameters, ...(node && { options: { node } }) });
  const now = Date.now();
  const failures: string[] = [];

  for (const url of orderNodes(urls, now)) {
    const answer = await post(url + path, body).catch((error: unknown) => ({ status: 0, text: String(error) }));
    if (answer.status >= 200 && answer.status < 300) {
      nodeCutoffUntil.delete(url);
      nodeStartIndex = urls.indexOf(url);
      return JSON.parse(answer.text);
    }
    if (!RETRYABLE_STATUSES.has(answer.status))
      throw new Error(`[node-failover] non-retriable HTTP ${answer.status} from ${url}${path}`);
    failures.push(`${url}: ${answer.status ? `HTTP ${answer.status}` : answer.text}`);
    cutOffNode(url, now);
  }
  throw new Error(`[node-failover] all nodes failed for ${path}: ${failures.join("; ")}`);
}

/** The `data` or `result` of a response, or all of it. */
export function unwrapRpcResult(answer: unknown): unknown {
  if (typeof answer !== "object" || answer === null) return answer;
  const { data, result } = answer as { data?: unknown; result?: unknown };
  return data ?? result ?? answer;
}
