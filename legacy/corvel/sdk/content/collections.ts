import type { Platform } from "../../platform.ts";

export class Collections {
  constructor(_platform: Platform) {}
}
