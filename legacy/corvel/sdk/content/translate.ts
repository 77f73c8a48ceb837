import type { Platform } from "../../platform.ts";

export class Translate {
  constructor(_platform: Platform) {}
}
