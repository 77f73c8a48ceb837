import type { Platform } from "../../platform.ts";

export class AccountKeys {
  constructor(_platform: Platform) {}
}
