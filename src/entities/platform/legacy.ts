/**
 * Types for the globals that the older client's scripts define. They are undefined until the boot sequence has loaded the
 * scripts.
 */
import type { bitcoin as ChainLibrary, KeyPair } from "#entities/platform/chain/index";
import type { Action, Actions, TransferMessage } from "#entities/platform/queue/index";
import type { Api } from "#entities/platform/node/index";
import type { Comment, Transaction, UpvoteShare, UserInfo } from "#entities/platform/records/index";
import type { hSDK, RawProfile } from "#entities/platform/sdk/index";

export type { Action, Actions, Api, Comment, hSDK, KeyPair, RawProfile, TransferMessage, UpvoteShare, UserInfo };

/** A profile as the client SDK returns it. */
export type PlatformProfile = NonNullable<ReturnType<hSDK["userInfo"]["get"]>>;

interface LegacyGlobals {
  bitcoin?: typeof ChainLibrary;
  Api?: typeof Api;
  Actions?: typeof Actions;
  hSDK?: typeof hSDK;
  UserInfo?: typeof UserInfo;
  Comment?: typeof Comment;
  UpvoteShare?: typeof UpvoteShare;
  /** The record of a transfer. */
  Transaction?: typeof Transaction;
  superXSS?: (text: string) => string;
  /** Transaction id to the key of the node that accepted it. */
  txidnodestorage?: Record<string, string>;
}

export const legacy = globalThis as unknown as LegacyGlobals;

export function chainLibrary(): typeof ChainLibrary {
  if (!legacy.bitcoin) throw new Error("bitcoin global not found — SDK scripts may not have loaded");
  return legacy.bitcoin;
}
