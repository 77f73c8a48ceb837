import type { Platform } from "../../platform.ts";

export class UserSettings {
  constructor(_platform: Platform) {}
}
