import type { Platform } from "../../platform.ts";

export class NewMaterials {
  constructor(_platform: Platform) {}
}
