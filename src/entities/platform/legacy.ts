/**
 * The one typed door to what the older client's scripts publish on the window. They are loaded by the boot sequence,
 * so everything here is absent until then.
 */
import type { bitcoin as ChainLibrary } from "../../../legacy/chain/index.ts";

export interface NodeClient {
  initIf(): Promise<unknown>;
  wait: { ready(key: "use", ms?: number): Promise<unknown> };
  ready: { use(): boolean };
  rpc<T = unknown>(
    method: string,
    parameters?: unknown[],
    options?: { proxy?: string; rpc?: { fnode?: string } },
  ): Promise<T>;
  fetchauth<T = unknown>(path: string, data: object, options?: { proxy?: string }): Promise<T>;
  get: {
    currentwss(): Promise<{ url?: string; dummy?: unknown; proxy?: unknown }>;
    proxywithwallet(): Promise<{ id: string }>;
  };
}

export interface ChainAction {
  /** Id of the sent transaction, once sent. */
  transaction?: string | null;
  completed?: boolean;
  rejected?: string | number | null;
  processingWithIteractions(rejectIfError?: boolean): Promise<unknown>;
}

export interface ChainAccount {
  loadUnspents(): Promise<unknown>;
  /** In coins, with change that is on its way. */
  actualBalance(): { total: number };
  getStatus(): string;
  /** Marks the account as known to the chain, so that its comments and ratings are sent. */
  setStatus?(status: string): void;
}

export interface ActionQueue {
  init(): unknown;
  prepare(): Promise<unknown>;
  addAccount(address: string): ChainAccount;
  /** Forgets the account's actions, here and in storage. */
  removeAccount(address: string): void;
  addActionAndSendIfCan(
    record: unknown,
    priority?: number | null,
    address?: string | null,
    options?: { rejectIfError?: boolean },
  ): Promise<ChainAction>;
  getCurrentAccount(): ChainAccount | null | undefined;
}

/** A profile as the client SDK hands it out. */
export interface PlatformProfile {
  address?: string;
  id?: number;
  name?: string;
  about?: string;
  image?: string;
  site?: string;
  language?: string;
  keys?: string[];
  export?(extended?: boolean): RawProfile;
}

/** A profile as a node answers it, with its short names. */
export interface RawProfile {
  address?: string;
  id?: number;
  n?: string;
  name?: string;
  k?: string | string[];
  keys?: string | string[];
  s?: string;
  b?: string;
  r?: string;
  [field: string]: unknown;
}

export interface ClientSdk {
  userInfo: {
    load(addresses: string[], light?: boolean, update?: boolean): Promise<unknown>;
    get(address: string): PlatformProfile | null | undefined;
    /** Everybody, also in storage. */
    forget?(): Promise<void>;
    getRawProfile?(address: string): RawProfile | null | undefined;
  };
}

interface Field {
  set(value: unknown): void;
}

export type UserInfoRecord = Record<
  "name" | "language" | "about" | "site" | "image" | "addresses" | "ref" | "keys",
  Field
>;

interface LegacyGlobals {
  bitcoin?: typeof ChainLibrary;
  Api?: new (app: unknown) => NodeClient;
  Actions?: new (app: unknown, api: NodeClient) => ActionQueue;
  hSDK?: new (parts: { actions: ActionQueue; api: NodeClient; app: unknown }) => ClientSdk;
  UserInfo?: new () => UserInfoRecord;
  superXSS?: (text: string) => string;
  /** Transaction id to the key of the node that accepted it. */
  txidnodestorage?: Record<string, string>;
}

export const legacy = globalThis as unknown as LegacyGlobals;

export function chainLibrary(): typeof ChainLibrary {
  if (!legacy.bitcoin) throw new Error("bitcoin global not found — SDK scripts may not have loaded");
  return legacy.bitcoin;
}
