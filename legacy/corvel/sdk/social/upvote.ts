import type { Platform } from "../../platform.ts";

export class Upvotes {
  constructor(_platform: Platform) {}
}
