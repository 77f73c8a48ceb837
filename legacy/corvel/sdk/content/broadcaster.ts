import type { Platform } from "../../platform.ts";

export class NetworkStatistics {
  constructor(_platform: Platform) {}
}
