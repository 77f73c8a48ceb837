/** Sends HTTP requests to one proxy: body, signature, timeout, and reading the response. */
import { isInStandaloneMode } from "#entities/platform/lib/device";
import { MD5 } from "#entities/platform/lib/digest";
import { codeOf, PROXY_REFUSES, TIMED_OUT } from "./failures";
import type { PlatformApp } from "./platformApp";

/** The node that accepted each sent transaction, by transaction id. */
export const txidnodestorage: Record<string, string> = {};

export interface RequestOptions {
  /** Milliseconds until the response must have begun. */
  timeout?: number;
  headers?: Record<string, string>;
  /** Sign the body. */
  auth?: boolean;
  method?: string;
}

export interface RpcOptions {
  /** Key of the node that shall serve the call. */
  node?: string;
  /** The only node to use: when it fails, no other is tried. */
  fnode?: string;
  /** Uses the proxy's second endpoint for node calls, `rpc-ex`. */
  ex?: boolean;
}

interface ProxyAnswer {
  data?: unknown;
  /** Key of the node that served the call. */
  node?: string;
  error?: unknown;
}

type Body = Record<string, unknown>;

const TIMEOUT_MS = 30_000;
/** Between two parts of a body: on a slow connection the whole may take longer. */
const BODY_TIMEOUT_MS = 60_000;
/** How long to wait for a proxy once another has responded, or could be tried instead. */
export const GRACE_MS = 2500;
const SENDING = ["sendrawtransaction", "sendrawtransactionwithmessage"];

/** Milliseconds. Longer inside the phone and desktop shells, and for sending a transaction. */
export function timeoutOf(timeout: number | undefined, method: unknown): number {
  const isShell = "cordova" in globalThis || isInStandaloneMode();
  return (timeout || TIMEOUT_MS) * (isShell ? 1.5 : 1) * (SENDING.includes(String(method)) ? 4 : 1);
}

/** When any proxy has responded last. */
let lastResponseAt = 0;

export class ProxyRequest {
  /** When the oldest request without a response was sent. */
  #waitingSince = Infinity;

  constructor(
    private readonly app: PlatformApp,
    private readonly proxy: { session?: string },
  ) {}

  /** Whether the proxy has not responded for a while, though another one has. Callers hardly wait for it then. */
  get isUnresponsive(): boolean {
    return lastResponseAt > this.#waitingSince && Date.now() - this.#waitingSince > GRACE_MS;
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

  /** Tells the proxy whether a user is signed in. */
  #state(): Body {
    return this.app.user.getstate?.() ? { state: 1 } : {};
  }

  /** Without a user, or when signing fails, the request is sent unsigned, and the proxy may refuse it. */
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
    const timeoutMs = timeoutOf(timeout, body.method);
    this.#waitingSince = Math.min(this.#waitingSince, Date.now());
    const response = await within(timeoutMs, abort, () =>
      fetch(url, {
        method,
        mode: "cors",
        headers: { Accept: "application/json", "Content-Type": "application/json;charset=utf-8", ...headers },
        body: JSON.stringify(body),
        signal: abort.signal,
      }),
    ).catch((failure) => {
      if (codeOf(failure) !== TIMED_OUT) this.#waitingSince = Infinity; // the device is offline, or no server listens there
      throw failure;
    });
    this.#waitingSince = Infinity;
    lastResponseAt = Date.now();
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
    const part = await within(BODY_TIMEOUT_MS, abort, async () => reader?.read());
    if (!part?.value) return text;
    text += part.value;
  }
}

async function within<T>(timeoutMs: number, abort: AbortController, request: () => Promise<T>): Promise<T> {
  const timer = setTimeout(() => abort.abort(), timeoutMs);
  try {
    return await request();
  } catch (failure) {
    throw abort.signal.aborted ? { code: TIMED_OUT } : failure;
  } finally {
    clearTimeout(timer);
  }
}
