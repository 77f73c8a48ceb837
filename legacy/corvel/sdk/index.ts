/** The modules of the platform object: each keeps one kind of the older client's state. */
import { syncStorage } from "../../../src/entities/platform/syncStorage.ts";
import type { Platform } from "../platform.ts";
import { Addresses } from "./node/addresses.ts";

/**
 * Modules reach the platform, its host and each other when they are called, never in a constructor. `forget` drops what a
 * module knows of the account that was signed in.
 */
export const createSdk = (_platform: Platform) => ({
  syncStorage,
  addresses: new Addresses(),
});

export type Sdk = ReturnType<typeof createSdk>;
