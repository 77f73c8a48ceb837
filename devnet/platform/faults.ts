/** Fault injection: the next calls fail, are delayed, get no response, or return given data. */
import type { ServerResponse } from "node:http";
import { setTimeout as wait } from "node:timers/promises";
import { sendJson } from "./http.ts";

export interface Failure {
  /** The HTTP status; 500 by default. */
  status?: number;
  /** A node's numeric code, or a proxy's short text. */
  error?: number | string;
}

interface Fault {
  /** A node method or a path, such as "txunspent", "captcha" or "up" (to the image host); "*" for any. */
  call: string;
  times: number;
  failure?: Failure;
  delay?: number;
  silent?: boolean;
  answer?: unknown;
}

export class Faults {
  #list: Fault[] = [];

  add(fault: Fault): void {
    this.#list.push(fault);
  }

  clear(): void {
    this.#list = [];
  }

  /** Applies the first fault for the call. Resolves to true when the call must not be handled any further. */
  async apply(call: string, response: ServerResponse): Promise<boolean> {
    const fault = this.#list.find((one) => one.call === call || one.call === "*");
    if (!fault) return false;
    if (--fault.times <= 0) this.#list = this.#list.filter((other) => other !== fault);
    if (fault.delay) await wait(fault.delay, undefined, { ref: false });
    if (fault.answer !== undefined) {
      sendJson(response, 200, { data: fault.answer });
      return true;
    }
    if (!fault.failure) return Boolean(fault.silent);
    const { status = 500, error = "error" } = fault.failure;
    sendJson(response, status, { error: typeof error === "number" ? { code: error, message: "made to fail" } : error });
    return true;
  }
}
