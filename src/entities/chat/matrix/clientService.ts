import type { MatrixClient, MatrixEvent } from "matrix-js-sdk";
import { serverUrl } from "#shared/config/settings";
import { MATRIX_HOSTS } from "#entities/chat/identifiers";
import type { MatrixCredentials } from "#entities/chat/types";
import { ResilientClient, SupersededError } from "./resilientClient";
import { replaceSendEvent } from "./sendEvent";
import { loadLibrary } from "./loadLibrary";
import { LongPoll } from "./longPoll";
import { fetchWhenAllowed } from "./rateLimit";
import { DeactivatedError, type Session, signIn, SignInRefusedError, storedSession } from "./session";
import { SyncRequests } from "./syncRequests";
import type { MatrixEventHandlers, SyncStateName } from "./types";

/** For requests that do not say otherwise, as the long poll of the sync does. */
const REQUEST_TIMEOUT_MS = 60_000;
/** News are here sooner, unless the device has slept. */
const LATE_MS = 10_000;
/** After a break the answer itself may take long, so that its events seem to be younger. Only what is new is told at once. */
const LATE_AFTER_BREAK_MS = 200;

/**
 * The way of the active account to its home server: signs in, keeps one client synchronised, and passes its events on.
 * Message bodies are encrypted before they get here; the library's own encryption stays off.
 */
export class MatrixClientService extends ResilientClient {
  private credentials?: MatrixCredentials;
  private handlers: Partial<MatrixEventHandlers> = {};
  /** Why the last `init` was in vain, when the server has said so. */
  refusal?: SignInRefusedError;
  private newestBuild = 0;
  private signingIn = new AbortController();
  private readonly longPoll = new LongPoll();
  private readonly syncRequests = new SyncRequests();

  constructor(host: string = MATRIX_HOSTS[0]) {
    super();
    this.baseUrl = serverUrl(host);
  }

  setCredentials(credentials: MatrixCredentials): void {
    this.credentials = credentials;
  }

  /** Replaces the given slots and leaves the others. */
  setHandlers(handlers: Partial<MatrixEventHandlers>): void {
    const given = Object.entries(handlers).filter(([, handler]) => handler);
    Object.assign(this.handlers, Object.fromEntries(given));
  }

  /** The device is on a network again or on another one, or has slept: what waits for news may do so on a dead connection. */
  noticeNetworkChange(): void {
    this.longPoll.renew();
    this.client?.retryImmediately();
  }

  /** For a client that lacks rooms which the server has. */
  requestFullSync(): void {
    this.syncRequests.requestFullSync();
    this.longPoll.renew();
  }

  /** Those of people who were ignored until now, too. */
  async fetchInvitations(): Promise<void> {
    const fetching = this.syncRequests.fetchInvitations();
    this.longPoll.renew();
    await fetching;
  }

  /** Whether an arriving event was sent while this device could not hear of it. */
  wasMissed(event: MatrixEvent): boolean {
    const age = event.getAge() ?? 0;
    const { deafUntil, hasRecovered } = this.longPoll;
    return this.isStarting() || age > (hasRecovered ? LATE_AFTER_BREAK_MS : LATE_MS) || Date.now() - age < deafUntil;
  }

  /** Not empty while traffic goes through Tor. */
  setTorProxyUrl(url: string): void {
    this.torProxyUrl = url;
  }

  isReady(): boolean {
    return this.ready && !this.error;
  }

  /** The client knows its rooms. */
  isChatsReady(): boolean {
    return this.chatsReady;
  }

  /** Never rejects: `isReady` and `error` tell the outcome. A later call takes over from one that still runs. */
  async init(): Promise<void> {
    this.destroyed = false;
    this.error = false;
    this.refusal = undefined;
    this.ready = false;
    import("./library").catch(() => {}); // on its way while a server is looked for; who needs it hears of failures
    const build = ++this.newestBuild;
    this.signingIn.abort(); // sign-ins take turns, and this one may never get an answer
    await this.whileBuilding(async () => {
      try {
        if (!this.failoverActive) this.baseUrl = serverUrl(await this.pingServers());
        if (build !== this.newestBuild) return;
        this.ensureWatchdog();
        this.ready = (await this.getClient()) !== null;
      } catch (error) {
        if (error instanceof SupersededError) return;
        console.error("Matrix init error:", error);
        this.error = String(error);
        if (error instanceof SignInRefusedError) this.refusal = error;
      }
    });
  }

  async getClient(refusedToken?: string | null): Promise<MatrixClient | null> {
    const build = ++this.newestBuild;
    const checkWanted = () => {
      if (build !== this.newestBuild) throw new SupersededError();
    };
    const credentials = this.credentials;
    if (!credentials) throw new Error("No credentials set");
    const baseUrl = this.baseUrl;

    // The news need not wait until the server has confirmed who we are: it tells with them.
    const stored = refusedToken ? undefined : await storedSession(credentials);
    checkWanted();
    this.signingIn = new AbortController();
    const { signal } = this.signingIn;
    const signingIn = signIn(baseUrl, credentials, { signal, checkWanted, refusedToken });
    signingIn.catch(() => {});
    const early = stored && (await this.startClient(stored, credentials, checkWanted));
    let session;
    try {
      session = await signingIn;
    } catch (error) {
      checkWanted();
      if (early) this.stopClientOnly();
      if (!(error instanceof DeactivatedError)) throw error;
      this.error = error.message;
      this.handlers.onSync?.("ERROR"); // nobody else tells that the client has stopped
      return null;
    }
    checkWanted();
    if (early && session.accessToken === stored.accessToken && session.userId === stored.userId) return early;
    return await this.startClient(session, credentials, checkWanted);
  }

  private async startClient(
    session: Session,
    { username }: MatrixCredentials,
    checkWanted: () => void,
  ): Promise<MatrixClient> {
    const library = await loadLibrary();
    checkWanted(); // else the database of somebody who has signed out would be there again
    const store = new library.SyncStore(`v7:${username}`);
    const client: MatrixClient = library.createMtrxClient({
      baseUrl: this.baseUrl,
      ...session,
      timelineSupport: true,
      store,
      localTimeoutMs: REQUEST_TIMEOUT_MS,
      fetchFn: async (input, init) => {
        try {
          return await fetchWhenAllowed(this.longPoll.fetch, input, init);
        } catch (error) {
          // The library no longer watches its sync when a client stops. Whoever waits for other requests must hear of it.
          if (/\/sync\b/.test(String(input)) && init?.signal?.aborted && this.client !== client)
            return new Promise(() => {});
          throw error;
        }
      },
    });
    library.checkAnswers(client, this.syncRequests);
    replaceSendEvent(client);
    await store.startup().catch((error) => console.error("[matrix-client] no stored state:", error));
    try {
      checkWanted();
    } catch (error) {
      store.close();
      throw error;
    }

    this.stopClientOnly();
    this.client = client;
    this.ready = true; // the news may come before the server has confirmed who we are
    if (this.formerClient) library.handOverCalls(this.formerClient, client);
    this.initEvents(client, library);
    await library.startSync(client);
    if (this.client !== client) {
      client.clientRunning = true; // else the library passes over a client that was stopped while it started
      client.stopClient();
    }
    checkWanted();
    return client;
  }

  private initEvents(client: MatrixClient, { forwardClientEvents }: typeof import("./library")): void {
    // A client that was stopped still works through what it has received: that may be another account's by now.
    const isCurrent = () => this.client === client;
    forwardClientEvents(client, {
      handlers: this.handlers,
      isCurrent,
      isOpen: () => isCurrent() && this.chatsReady,
      onSync: (state) => isCurrent() && this.noteSync(state),
      onLoggedOut: () => void this.renewSession(client),
    });
  }

  private noteSync(state: SyncStateName): void {
    if (this.client?.getSyncStateData()?.fromCache)
      void this.syncRequests.hasLostNewestEvent(this.client).then((isLost) => isLost && this.requestFullSync());
    if (state === "PREPARED" || state === "SYNCING") {
      this.chatsReady = true;
      this.clearErrorRetry();
    } else if (state === "ERROR" || state === "RECONNECTING") this.scheduleErrorRetry();
    else if (state === "STOPPED") console.warn("[matrix] Sync stopped unexpectedly");
    this.watchdog?.notifySync(state);
    this.handlers.onSync?.(state);
  }

  /** Credentials and handlers stay, for a later `init`. */
  destroy(): void {
    this.destroyed = true;
    this.newestBuild++;
    this.watchdog?.stop();
    this.watchdog = undefined;
    this.clearClientRecovery();
    this.stopClientOnly();
    this.error = false;
  }
}

let service: MatrixClientService | undefined;

/** The one service of the page. Ask for it at each use: an account switch replaces it. */
export const getMatrixClientService = (): MatrixClientService => (service ??= new MatrixClientService());

export function resetMatrixClientService(): void {
  service?.destroy();
  service = undefined;
}
