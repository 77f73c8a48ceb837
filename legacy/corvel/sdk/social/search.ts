import type { Platform } from "../../platform.ts";

export class Search {
  constructor(_platform: Platform) {}
}
