import type { Platform } from "../../platform.ts";

export class Articles {
  constructor(_platform: Platform) {}
}
