import type { Platform } from "../../platform.ts";

export class Videos {
  constructor(_platform: Platform) {}
}
