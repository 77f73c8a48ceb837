import type { Platform } from "../../platform.ts";

export class Comments {
  constructor(_platform: Platform) {}
}
