import type { Platform } from "../../platform.ts";

export class Tags {
  constructor(_platform: Platform) {}
}
