import type { Platform } from "../../platform.ts";

export class Theme {
  constructor(_platform: Platform) {}
}
