import type { RequestMatch } from "./controls.ts";
import type { Throttling } from "./throttle.ts";

export type Fault =
  | { kind: "fail"; status: number; errcode: string }
  | { kind: "delay"; milliseconds: number }
  | { kind: "hang" }
  | { kind: "dropAnswer" }
  | ({ kind: "throttle" } & Throttling);

/** Fault injection: faults planned for future requests, in the order in which they were added. */
export class Faults {
  private planned: { match: RequestMatch; times: number; fault: Fault }[] = [];

  plan(match: RequestMatch, fault: Fault, times = 1) {
    this.planned.push({ match, times, fault });
  }

  clear() {
    this.planned = [];
  }

  /** Returns the faults for a request ("METHOD /path"), and counts them as used once. */
  take(request: string): Fault[] {
    const matching = this.planned.filter(({ match }) =>
      typeof match === "string" ? request.includes(match) : match.test(request),
    );
    for (const entry of matching) entry.times--;
    this.planned = this.planned.filter(({ times }) => times > 0);
    return matching.map(({ fault }) => fault);
  }
}
