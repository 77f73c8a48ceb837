import type { Platform } from "../../platform.ts";

export class MissedInformation {
  constructor(_platform: Platform) {}
}
