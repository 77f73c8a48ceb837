import type { Platform } from "../../platform.ts";

export class Notifications {
  constructor(_platform: Platform) {}
}
