import type { Platform } from "../../platform.ts";

export class Feed {
  constructor(_platform: Platform) {}
}
