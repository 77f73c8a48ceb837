import type { Platform } from "../../platform";

export class Upvotes {
  storage = {};

  constructor(_platform: Platform) {}

  /** Accepts every value. */
  checkvalue = (_value: number, done?: () => void, _refused?: () => void): void => done?.();
}
