import type { Platform } from "../../platform.ts";

export class ExternalLinks {
  constructor(_platform: Platform) {}
}
