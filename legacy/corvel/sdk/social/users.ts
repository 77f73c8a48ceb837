import type { Platform } from "../../platform.ts";

export class Users {
  constructor(_platform: Platform) {}
}
