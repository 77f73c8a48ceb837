/** One proxy's HTTP exchanges: bodies, signatures, time limits, and what answers and failures mean. */
import { isInStandaloneMode } from "#entities/platform/lib/device";
import { MD5 } from "#entities/platform/lib/digest";
import { codeOf, PROXY_REFUSES, TIMED_OUT } from "./failures";
import type { PlatformApp } from "./platformApp";

/** Node that accepted each sent transaction, by transaction id; one for the page. */
export const txidnodestorage: Record<string, string> = {};

export interface RequestOptions {
  /** Milliseconds until the answer must have begun. */
  timeout?: number;
  headers?: Record<string, string>;
  /** Sign the body. */
  auth?: boolean;
  method?: string;
}

export interface RpcOptions {
  /** Key of the node that shall serve the call. */
  node?: string;
  /** Pins the call to a node: when that fails, no other is tried. */
  fnode?: string;
  /** Takes the proxy's other route for node calls. */
  ex?: boolean;
}

interface ProxyAnswer {
  data?: unknown;
  /** Key of the node that served the call. */
  node?: string;
  error?: unknown;
}

type Body = Record<string, unknown>;

const TIMEOUT = 30_000;
/** A slow line takes its time after the status line, as long as something comes. */
const BODY_PAUSE = 60_000;
/** So long a proxy is waited for while another one answers, or could. */
export const GRACE_MS = 2500;
const SENDING = ["sendrawtransaction", "sendrawtransactionwithmessage"];

/** Milliseconds. The shells are slower, and a transaction may take its time. */
export function timeoutOf(wanted: number | undefined, method: unknown): number {
  const isShell = "cordova" in globalThis || isInStandaloneMode();
  return (wanted || TIMEOUT) * (isShell ? 1.5 : 1) * (SENDING.includes(String(method)) ? 4 : 1);
}

/** When any proxy has answered last. */
let answeredAt = 0;

export class ProxyRequest {
  /** Since when the proxy owes an answer. */
  #owesSince = Infinity;

  constructor(
    private readonly app: PlatformApp,
    private readonly proxy: { session?: string },
  ) {}

  /** The proxy was waited for in vain while another one answered. Until it says something, nobody waits for it again. */
  get isUnresponsive(): boolean {
    return answeredAt > this.#owesSince && Date.now() - this.#owesSince > GRACE_MS;
  }

  async rpc(base: string, method: string, parameters?: object | null, options?: RpcOptions): Promise<unknown> {
    if (!method) throw "method";
    const list = parameters ?? [];
    const body: Body = { parameters: list, method, cachehash: MD5(JSON.stringify(list)), options, ...this.#state() };
    return this.#send(`${base}/${options?.ex ? "rpc-ex" : "rpc"}/${method}`, body, {});
  }

  async fetch(base: string, path: string, data?: object | null, options: RequestOptions = {}): Promise<any> {
    const proof = options.auth ? this.#signature() : this.#state();
    return this.#send(`${base}/${path}`, { ...data, ...proof }, options);
  }

  #state(): Body {
    return this.app.user.getstate?.() ? { state: 1 } : {};
  }

  /** Without a user, or when signing fails, the request goes unsigned and the proxy decides. */
  #signature(): Body {
    try {
      const signature = this.app.user.signature?.(this.proxy.session ?? "");
      return signature ? { signature } : {};
    } catch (error) {
      console.warn("[api] a request could not be signed:", error);
      return {};
    }
  }

  async #send(url: string, body: Body, { timeout, headers, method = "POST" }: RequestOptions): Promise<unknown> {
    const abort = new AbortController();
    const limit = timeoutOf(timeout, body.method);
    this.#owesSince = Math.min(this.#owesSince, Date.now());
    const response = await within(limit, abort, () =>
      fetch(url, {
        method,
        mode: "cors",
        headers: { Accept: "application/json", "Content-Type": "application/json;charset=utf-8", ...headers },
        body: JSON.stringify(body),
        signal: abort.signal,
      }),
    ).catch((failure) => {
      if (codeOf(failure) !== TIMED_OUT) this.#owesSince = Infinity; // the line is down, or nobody listens there
      throw failure;
    });
    this.#owesSince = Infinity;
    answeredAt = Date.now();
    if (response.status === PROXY_REFUSES) throw { code: PROXY_REFUSES };
    const { data, node, error }: ProxyAnswer = JSON.parse(await textOf(response, abort));
    if (!response.ok) throw error;
    if (data && node && url.includes("sendrawtransaction")) txidnodestorage[String(data)] = node;
    return data || {};
  }
}

async function textOf({ body }: Response, abort: AbortController): Promise<string> {
  const reader = body?.pipeThrough(new TextDecoderStream()).getReader();
  let text = "";
  for (;;) {
    const part = await within(BODY_PAUSE, abort, async () => reader?.read());
    if (!part?.value) return text;
    text += part.value;
  }
}

async function within<T>(limit: number, abort: AbortController, request: () => Promise<T>): Promise<T> {
  const timer = setTimeout(() => abort.abort(), limit);
  try {
    return await request();
  } catch (failure) {
    throw abort.signal.aborted ? { code: TIMED_OUT } : failure;
  } finally {
    clearTimeout(timer);
  }
}
