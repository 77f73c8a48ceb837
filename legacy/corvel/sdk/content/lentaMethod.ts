import type { Platform } from "../../platform.ts";

export class FeedMethod {
  constructor(_platform: Platform) {}
}
