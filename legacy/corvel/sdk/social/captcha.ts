import type { Platform } from "../../platform.ts";

export class Captcha {
  constructor(_platform: Platform) {}
}
