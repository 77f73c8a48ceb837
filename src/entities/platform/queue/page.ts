/** What the action queue needs of the page: the platform's application object and the node client. */
import type { KeyPair } from "#entities/platform/chain/index";
import type { Api } from "#entities/platform/node/index";

export interface Interaction {
  destroy?(): void;
}

type OnComponent = (component: Interaction) => void;

/** Opens dialogs. `reason` says what for. On a page without dialogs, the methods reject at once. */
interface Questions {
  captcha(reason: string, onComponent?: OnComponent, options?: { proxy: string }): Promise<any>;
  edituserinfo(reason: string, onComponent?: OnComponent): Promise<unknown>;
  /** The result is not awaited. */
  support(reason: string, about: { reason: string; error: unknown; proxy: string }): unknown;
}

export interface QueueApp {
  user: {
    address: { value: string | null };
    /** Null while nobody is signed in. */
    keys: (() => KeyPair) | null;
  };
  platform: {
    /** Seconds that the chain is ahead of this device. */
    timeDifference?: number;
    currentBlock?: number;
    sdk: {
      syncStorage: { on(kind: "change", key: string, listener: (event: StorageChange) => void): void };
      /** Further addresses that the user's key can pay from. */
      addresses: { storage: { addresses: string[] } };
    };
    ui: Questions;
  };
  Logger?: { error(entry: object): void };
}

interface StorageChange {
  oldValue: string | null;
  newValue: string | null;
}

export type NodeClient = Pick<Api, "rpc" | "fetchauth"> & {
  get: Pick<Api["get"], "proxies" | "proxywithwalletls">;
};

export const page = globalThis as { testhalvora?: boolean };
