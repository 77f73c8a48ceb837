import type { Platform } from "../../platform.ts";

export class PaidSubscriptions {
  constructor(_platform: Platform) {}
}
