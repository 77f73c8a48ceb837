import type { Platform } from "../../platform.ts";

export class Contents {
  constructor(_platform: Platform) {}
}
