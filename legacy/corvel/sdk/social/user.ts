import type { Platform } from "../../platform.ts";

export class OwnAccount {
  constructor(_platform: Platform) {}
}
