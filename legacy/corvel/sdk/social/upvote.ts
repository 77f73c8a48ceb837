import type { Platform } from "../../platform";

export class Upvotes {
  storage = {};

  constructor(_platform: Platform) {}

  /** Pages call this before a rating. Every value is accepted. */
  checkvalue = (_value: number, done?: () => void, _refused?: () => void): void => done?.();
}
