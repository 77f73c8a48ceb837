/** Publishes the chain library, with keys, addresses and transactions, as `bitcoin`. */
import { bitcoin } from "#entities/platform/chain/index";

Object.assign(globalThis, { bitcoin });
