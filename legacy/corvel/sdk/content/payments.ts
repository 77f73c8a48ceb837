import type { Platform } from "../../platform.ts";

export class Payments {
  constructor(_platform: Platform) {}
}
