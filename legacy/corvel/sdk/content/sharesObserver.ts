import type { Platform } from "../../platform.ts";

export class SharesObserver {
  constructor(_platform: Platform) {}
}
