/** The modules of the platform object: each keeps one kind of the older client's state. */
import { syncStorage } from "../../../src/entities/platform/syncStorage.ts";
import type { Platform } from "../platform.ts";
import { Address } from "./node/address.ts";
import { Addresses } from "./node/addresses.ts";
import { DesktopSettings } from "./node/desktopSettings.ts";
import { Exchanges } from "./node/exchanges.ts";
import { LinkPreviews } from "./node/linkPreviews.ts";
import { KeyPool } from "./node/pool.ts";
import { Node } from "./node/index.ts";
import { wallet } from "./node/wallet.ts";

/**
 * Modules reach the platform, its host and each other when they are called, never in a constructor. `forget` drops what a
 * module knows of the account that was signed in.
 */
export const createSdk = (platform: Platform) => ({
  syncStorage,
  address: new Address(platform),
  addresses: new Addresses(platform),
  exchanges: new Exchanges(platform),
  node: new Node(platform),
  remote: new LinkPreviews(platform),
  system16: new DesktopSettings(platform),
  wallet,
  pool: new KeyPool(platform),
});

export type Sdk = ReturnType<typeof createSdk>;
