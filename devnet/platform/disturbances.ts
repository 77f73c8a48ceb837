/** What goes wrong on request: the next calls fail, wait, or never get an answer. */
import { setTimeout as wait } from "node:timers/promises";

export interface Failure {
  /** Status of the answer; 500 when none is given. */
  status?: number;
  /** The node's numeric code, or the proxy's short text. */
  error?: number | string;
}

interface Disturbance {
  /** A node method or a path of the proxy, such as "txunspent" or "captcha"; "*" for any. */
  call: string;
  times: number;
  failure?: Failure;
  delay?: number;
  silent?: boolean;
}

export class Disturbances {
  #list: Disturbance[] = [];

  add(disturbance: Disturbance): void {
    this.#list.push(disturbance);
  }

  clear(): void {
    this.#list = [];
  }

  /** Waits as told; gives the failure to answer with, "silence" for no answer at all, or nothing. */
  async meet(call: string): Promise<Failure | "silence" | undefined> {
    const met = this.#list.find((disturbance) => disturbance.call === call || disturbance.call === "*");
    if (!met) return undefined;
    if (--met.times <= 0) this.#list = this.#list.filter((other) => other !== met);
    if (met.delay) await wait(met.delay, undefined, { ref: false });
    return met.silent ? "silence" : met.failure;
  }
}
