/** What goes another way on request: the next calls fail, wait, never get an answer, or get a given one. */
import type { ServerResponse } from "node:http";
import { setTimeout as wait } from "node:timers/promises";
import { sendJson } from "./http.ts";

export interface Failure {
  /** Status of the answer; 500 when none is given. */
  status?: number;
  /** The node's numeric code, or the proxy's short text. */
  error?: number | string;
}

interface Disturbance {
  /** A node method or a path, such as "txunspent", "captcha" or "up" (to the image host); "*" for any. */
  call: string;
  times: number;
  failure?: Failure;
  delay?: number;
  silent?: boolean;
  answer?: unknown;
}

export class Disturbances {
  #list: Disturbance[] = [];

  add(disturbance: Disturbance): void {
    this.#list.push(disturbance);
  }

  clear(): void {
    this.#list = [];
  }

  /** Does as told. True when the call has had its answer, or shall have none. */
  async meet(call: string, response: ServerResponse): Promise<boolean> {
    const met = this.#list.find((disturbance) => disturbance.call === call || disturbance.call === "*");
    if (!met) return false;
    if (--met.times <= 0) this.#list = this.#list.filter((other) => other !== met);
    if (met.delay) await wait(met.delay, undefined, { ref: false });
    if (met.answer !== undefined) {
      sendJson(response, 200, { data: met.answer });
      return true;
    }
    if (!met.failure) return Boolean(met.silent);
    const { status = 500, error = "error" } = met.failure;
    sendJson(response, status, { error: typeof error === "number" ? { code: error, message: "made to fail" } : error });
    return true;
  }
}
