import type { Platform } from "../../platform.ts";

export class Recommendations {
  constructor(_platform: Platform) {}
}
