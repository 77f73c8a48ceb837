import type { Platform } from "../../platform.ts";

export class Places {
  constructor(_platform: Platform) {}
}
