import type { Platform } from "../../platform.ts";

export class Registrations {
  constructor(_platform: Platform) {}
}
