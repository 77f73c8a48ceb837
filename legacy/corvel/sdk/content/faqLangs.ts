import type { Platform } from "../../platform.ts";

export class FaqLanguages {
  constructor(_platform: Platform) {}
}
