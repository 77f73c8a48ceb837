import type { Platform } from "../../platform.ts";

export class UserStates {
  constructor(_platform: Platform) {}
}
