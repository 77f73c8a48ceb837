import type { Platform } from "../../platform.ts";

export class Jury {
  constructor(_platform: Platform) {}
}
