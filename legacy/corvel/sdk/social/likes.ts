import type { Platform } from "../../platform.ts";

export class Likes {
  constructor(_platform: Platform) {}
}
