import type { RequestMatch } from "./controls.ts";
import type { Line } from "./line.ts";

export type Disturbance =
  | { kind: "fail"; status: number; errcode: string }
  | { kind: "delay"; milliseconds: number }
  | { kind: "hang" }
  | { kind: "dropAnswer" }
  | ({ kind: "line" } & Line);

/** What shall go wrong with coming requests, first planned first. */
export class Disturbances {
  private planned: { match: RequestMatch; times: number; what: Disturbance }[] = [];

  plan(match: RequestMatch, what: Disturbance, times = 1) {
    this.planned.push({ match, times, what });
  }

  clear() {
    this.planned = [];
  }

  /** Takes the disturbances that concern a request ("METHOD /path"); each counts as used once. */
  take(request: string): Disturbance[] {
    const hits = this.planned.filter(({ match }) =>
      typeof match === "string" ? request.includes(match) : match.test(request),
    );
    for (const hit of hits) hit.times--;
    this.planned = this.planned.filter(({ times }) => times > 0);
    return hits.map(({ what }) => what);
  }
}
