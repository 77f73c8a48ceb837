import type { Platform } from "../../platform";

export class Upvotes {
  storage = {};

  constructor(_platform: Platform) {}

  /** Every value may be given. */
  checkvalue = (_value: number, done?: () => void, _refused?: () => void): void => done?.();
}
