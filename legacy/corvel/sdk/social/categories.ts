import type { Platform } from "../../platform.ts";

export class Categories {
  constructor(_platform: Platform) {}
}
