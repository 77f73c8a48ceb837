/** The hub of the older client: a page makes one after its node client, queue and client SDK, and starts it with `prepare`. */
import { relayActions } from "./actionRelay.ts";
import { resultFirst, type Done } from "./answer.ts";
import { applications } from "./applications.ts";
import { Cryptography } from "./cryptography/index.ts";
import { ErrorHandlers } from "./errors.ts";
import type { Host } from "./host.ts";
import { mp } from "./money.ts";
import { createSdk, type Sdk } from "./sdk/index.ts";
import { settingsCatalogue } from "./settingsCatalogue.ts";
import { SiteRules } from "./siteRules.ts";
import { start } from "./start.ts";

/** One node of the platform, as the page lists it. */
export interface NodeRecord {
  id?: string;
  host?: string;
  port?: number | string;
}

export class Platform extends SiteRules {
  readonly app: Host;
  readonly nodes: NodeRecord[] | null;
  readonly sdk: Sdk;
  readonly cryptography: Cryptography;
  /** The chain's height; 0 until a node has told it. */
  currentBlock = 0;
  /** Seconds that the chain is ahead of this device. */
  timeDifference?: number;
  /** The same for a local clock that is taken for UTC. */
  timeDifferenceTimeZone?: number;
  /** When a node or a new block last told them. */
  lasttimecheck: Date | null = null;
  /** Outside listeners of finished actions, by name. */
  readonly actionListeners: Parameters<typeof relayActions>[1] = {};
  readonly mp = mp;
  readonly errorHandler: ErrorHandlers["errorHandler"];
  readonly errorHandlerSimple: ErrorHandlers["errorHandlerSimple"];
  readonly errors: ErrorHandlers["errors"];
  /** Gives one form to the links that lead to the same video. */
  parseUrl?(link: string): { url?: string | null };
  /** The notification socket. */
  ws?: { reconnect(): void };
  /** What the queue asks the user. Nothing here can ask yet. */
  readonly ui = {
    captcha: unavailable("captcha"),
    support: unavailable("support"),
    edituserinfo: unavailable("edituserinfo"),
  };
  /** Ends listeners, timers and sockets of the last start. */
  #started = new AbortController();

  constructor(app: Host, nodes: NodeRecord[] | null = null) {
    super();
    this.app = app;
    this.nodes = nodes;
    this.sdk = createSdk(this);
    ({
      errors: this.errors,
      errorHandler: this.errorHandler,
      errorHandlerSimple: this.errorHandlerSimple,
    } = new ErrorHandlers(this));
    relayActions(this, this.actionListeners);
    this.cryptography = new Cryptography(this);
  }

  __applications = () => applications(this);
  __getSettingsMeta = () => settingsCatalogue(this.app.localization.e);
  /** Whole seconds on the chain's clock. */
  currentTime = (date = new Date()): number => Math.floor(date.getTime() / 1000) + (this.timeDifference ?? 0);

  prepare = (done?: Done): void => {
    this.#started.abort();
    this.#started = new AbortController();
    resultFirst(start(this, this.#started.signal), done);
  };

  /** Nothing of the account that was signed in stays. */
  clear = (): void => {
    this.#started.abort();
    this.cryptography.forget();
    for (const module of Object.values(this.sdk)) if ("forget" in module) module.forget();
  };
}

function unavailable(screen: string) {
  return () => Promise.reject(new Error(`${screen}_ui_unavailable`));
}
