/**
 * The older client's HTTP client. It sends forms, expects JSON and reports the result by callbacks. Only the older client uses
 * it; the messenger has its own clients.
 */
import { sleep } from "#shared/lib/async/timeout";
import { hexEncode } from "#entities/platform/lib/digest";
import { toDeepKey } from "../lib/objectPaths";
import { rand } from "#entities/platform/lib/random";
import { sendRequest } from "./sendRequest";
import { createUpload } from "./pictureUpload";
import type { AjaxPlatform, AjaxRequest, AjaxSettings, AjaxUser, Code, Data } from "./types";

/** The page's loading indicator. */
const page = globalThis as { preloader?(isShown: boolean): void };

const MAX_TRIES = 5;
const RETRY_MS = 1000;
const NODE_ERRORS = [500, 521];

const isEmpty = (value?: object) => !value || !Object.keys(value).length;

function parseJson(text: string): any {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function statusOf({ imgur, up1 }: AjaxRequest, answer: Data): string | undefined {
  if (imgur || up1) return answer.success === true ? "success" : undefined;
  const status = answer.Result || answer.status;
  if (status) return String(status).toLowerCase();
  return answer.result !== undefined && !answer.error ? "success" : undefined;
}

export class AJAX {
  readonly #settings: AjaxSettings;
  #answers = new Map<string, Data>();

  constructor(settings: AjaxSettings = {}) {
    this.#settings = settings;
  }

  readonly set = {
    /** Cached answers belong to the previous user. */
    user: (user?: AjaxUser): void => {
      this.#settings.user = user;
      this.clearCashe();
    },
  };

  clearCashe(): void {
    this.#answers = new Map(); // a running request must not write into the new cache
  }

  /** Sends a request to the platform's API proxy. */
  async api(request: AjaxRequest): Promise<void> {
    if (request.main) return this.apim(request);
    request.errorHandler ??= true;
    const proxy = this.#settings.platform?.apiproxy;
    if (!proxy) return request.fail?.(null, this.#codeOf(request, "proxy"));
    const { host, port, secure = true } = proxy;
    return this.#send("api", request, `http${secure ? "s" : ""}://${host}:${port}/${request.action}`);
  }

  apim(request: AjaxRequest): Promise<void> {
    request.errorHandler ??= true;
    return this.#send("apim", request, `${this.#settings.apimproxy}/${request.action}`);
  }

  /** Sends a request to the push service. */
  fb = (request: AjaxRequest): Promise<void> =>
    this.#send("fb", request, `${this.#settings.firebase}/${request.action?.replaceAll(".", "/")}`);

  /** Sends a request to the real-time service. */
  rtchttp = (request: AjaxRequest): Promise<void> =>
    this.#send("rtchttp", request, `${this.#settings.rtchttp}/${request.action?.replaceAll(".", "/")}`);

  #send(service: "api" | "apim" | "fb" | "rtchttp" | "nodedirect", request: AjaxRequest, url: string): Promise<void> {
    return this.run(Object.assign(request, { [service]: true, url }));
  }

  // ---- node calls ----

  rpc(request: AjaxRequest): Promise<void> {
    const { platform = {} } = this.#settings;
    request.rpc = true;
    if (!request.nodeFix && platform.nodeid) this.#retryWithOtherNodes(request, platform);
    return this.#callNode(request, platform);
  }

  /** If a node has an error, the request is repeated with the next one. */
  #retryWithOtherNodes(request: AjaxRequest, platform: AjaxPlatform): void {
    const { fail } = request;
    let tries = 1;
    request.nodeFix = platform.nodeid;
    request.fail = async (answer, code) => {
      const { nodeid } = platform;
      const hasNodeError = NODE_ERRORS.includes(answer?.statusCode) && isEmpty(answer?.data);
      if (hasNodeError && tries++ < MAX_TRIES) platform.autochange?.();
      if (platform.nodeid === nodeid) return fail?.(answer, code);
      await sleep(RETRY_MS);
      return this.#callNode(request, platform);
    };
  }

  async #callNode(request: AjaxRequest, platform: AjaxPlatform): Promise<void> {
    const { method, parameters, success } = request;
    const system = platform.sdk?.system;
    if (platform.dontuseapiproxy) {
      const url = system?.nodeexdirect?.();
      if (!url) return request.fail?.(null, "nodedirect");
      const data = JSON.stringify({ method, params: parameters ?? [], id: rand(0, 99_999) });
      return this.#send(
        "nodedirect",
        { ...request, data, success: (answer) => success?.(answer.result || answer) },
        url,
      );
    }
    const data = { method, parameters: hexEncode(JSON.stringify(parameters ?? "")) };
    if (platform.nodeid) system?.nodeex?.(data);
    const unwrap = (answer: Data) => success?.(answer.data?.result || answer);
    return this.api({ ...request, action: `rpc-${method}`, data, success: unwrap });
  }

  // ---- one request ----

  #addUserData(request: AjaxRequest, url: string): void {
    const { user } = this.#settings;
    const { data, anon, imgur, up1, signature } = request;
    if (typeof data !== "object") return;
    if (!anon && !imgur && !up1) user?.extendAjaxData?.(data, url);
    if (signature) data.signature = typeof user?.signature === "function" ? user.signature() : user?.signature;
  }

  async run(request: AjaxRequest): Promise<void> {
    const { user, server = "" } = this.#settings;
    const answers = this.#answers;
    const url = request.url || server;
    const data = (request.data ??= {});
    const key = `${request.action}.${typeof data === "string" ? data : toDeepKey(data)}`;
    this.#addUserData(request, url);
    const cachedAnswer = request.dataCashe && answers.get(key);
    if (cachedAnswer) return request.success?.({ ...cachedAnswer });

    const start = performance.now();
    request.before?.();
    const { isSuccess, text, body } = await this.#sendRequest(request, url);
    if (!isSuccess) return request.fail?.(body ?? null, this.#codeOf(request, body?.status, body?.data));
    const remainingMs = (request.timeout ?? 0) - (performance.now() - start);
    if (remainingMs > 0) await sleep(remainingMs);
    if (request.dataType === "html") return request.success?.(text);

    const answer: Data = body?.root ?? body ?? {};
    const status = statusOf(request, answer);
    if (!status) return request.fail?.(null, this.#codeOf(request, "noresult"));
    if (status !== "success" && status !== "ok") {
      if (status === "wrong token") this.#settings.unathorizated?.();
      return request.fail?.(answer, this.#codeOf(request, status, answer.data));
    }
    if (request.errorHandler === true && this.#settings.successHandler?.(request)) return;
    if (request.dataCashe) answers.set(key, { ...answer });
    if (!request.noExtend) user?.extendFromAjaxData?.(answer);
    request.success?.(answer);
  }

  async #sendRequest(request: AjaxRequest, url: string) {
    if (request.preloader) page.preloader?.(true);
    let [isSuccess, text] = [false, ""];
    try {
      const upload = await createUpload(request, this.#settings);
      [isSuccess, text] = await sendRequest(request, upload ?? { url, data: request.data! });
    } catch (error) {
      console.warn("[ajax] no answer:", error);
      if (request.peertubeImage) text = "{}";
    } finally {
      if (request.preloader) page.preloader?.(false);
    }
    const body = parseJson(text);
    return { isSuccess: isSuccess && (request.dataType === "html" || body !== undefined), text, body };
  }

  /** The service's own error code, or the one that `errorHandler` in the settings returns. */
  #codeOf(request: AjaxRequest, status?: Code, data?: { code?: Code }): Code {
    if (request.errors === false) return status || "network";
    const errorHandler = request.errorHandler === true ? this.#settings.errorHandler : undefined;
    return data?.code || errorHandler?.(status, request) || status || "network";
  }
}
