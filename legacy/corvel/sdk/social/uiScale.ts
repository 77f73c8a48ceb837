import type { Platform } from "../../platform.ts";

export class UiScale {
  constructor(_platform: Platform) {}
}
