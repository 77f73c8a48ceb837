import type { Platform } from "../../platform.ts";

export class LocalShares {
  constructor(_platform: Platform) {}
}
