/** What the platform object uses of the application that makes it, which belongs to the page. */
import type { KeyPair } from "../../src/entities/platform/chain/index.ts";
import type { Api, PlatformApp } from "../../src/entities/platform/node/index.ts";
import type { Actions } from "../../src/entities/platform/queue/index.ts";
import type { hSDK } from "../sdk/index.ts";
import type { Platform } from "./platform.ts";

export interface Host extends PlatformApp {
  api: Api;
  /** The queue: made before the platform object, it outlives sign-outs. */
  Actions: Actions;
  hsdk: hSDK;
  platform: Platform;
  user: {
    address: { value: string | null };
    /** Bytes of the signed-in user's keys. */
    key: { value: Uint8Array | null };
    private: { value: Uint8Array | null };
    keys: (() => KeyPair) | null;
    data?: { id?: unknown };
    /** Of a private key or a recovery phrase. */
    keysPairFromPrivate(text: string): KeyPair | null | undefined;
    /** Tells whether somebody is signed in. */
    isState(done: (isSignedIn: boolean) => void): void;
    /** The chain knows the account. */
    validate?: boolean;
    getstate?(): number;
    signature?(scope?: string): unknown;
  };
  localization: { key: string; e(key: string, values?: unknown): string };
  meta?: { fullname?: string };
  Logger?: { error(entry: object): void; info?(entry: object): void };
  /** Without goods and coins, as some shops of applications ask. */
  nuvotdisable?: boolean;
  /** Laid out for a small screen. */
  mobileview?: boolean;
  /** Knows the video servers. */
  peertubeHandler?: {
    getDirectVideoInfo(video: { id?: string | null }, server: { host?: string | null }): Promise<any>;
  };
  /** Authors may earn with their posts, and pay to have them shown. */
  monetization?: boolean;
  boost?: boolean;
  /** The site's pages, by their names. */
  map?: Record<string, { uri?: string; href?: string }>;
  /** The page's own requests to the platform's site. */
  ajax?: {
    run(request: { data: object; success(answer: any): void; fail(failure?: any): void }): void;
    api(request: {
      action: string;
      data: object;
      signature: boolean;
      success(answer: any): void;
      fail(failure?: any): void;
    }): void;
  };
  /** Mini-applications. */
  apps?: {
    isApplicationLink(link: string): { url: string } | undefined;
    get: { applicationAny(info: object): Promise<{ meta: object; application: object } | undefined> };
  };
}
