import type { Platform } from "../../platform.ts";

export class MiniApps {
  constructor(_platform: Platform) {}
}
