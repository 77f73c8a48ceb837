import type { Platform } from "../../platform.ts";

export class TagMemory {
  constructor(_platform: Platform) {}
}
