import type { Platform } from "../../platform.ts";

export class Activity {
  constructor(_platform: Platform) {}
}
