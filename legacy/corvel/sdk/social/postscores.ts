import type { Platform } from "../../platform.ts";

export class PostScores {
  constructor(_platform: Platform) {}
}
