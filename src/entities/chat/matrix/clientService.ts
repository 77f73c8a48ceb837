import type { MatrixClient, Room } from "matrix-js-sdk";
import { serverUrl } from "#shared/config/settings";
import { MATRIX_HOSTS, matrixId, matrixIdLocalPart } from "#entities/chat/identifiers";
import type { MatrixCredentials } from "#entities/chat/types";
import { KeyedMutex } from "#shared/lib/async/keyedMutex";
import * as account from "./account";
import { ClientRecovery, SupersededError } from "./clientRecovery";
import * as history from "./history";
import { findLiveHost, pingServers, probeHost } from "./homeServers";
import { loadLibrary } from "./loadLibrary";
import { LongPoll } from "./longPoll";
import { fetchWithRateLimit } from "./rateLimit";
import * as rooms from "./rooms";
import * as messages from "./sendMessages";
import { DeactivatedError, type Session, signIn, SignInRefusedError, storedSession } from "./session";
import { SyncRequests } from "./syncRequests";
import type { SyncStore } from "./syncStore";
import type { MatrixEventHandlers, SyncStateName } from "./types";
import * as media from "./uploadMedia";
import { getUrlPreview } from "./urlPreview";

/**
 * The connection of the active account to its home server: signs in, keeps one client in sync, passes its events on,
 * and sends the application's requests. Message bodies are encrypted before they get here; the library's own encryption
 * stays off.
 */
export class MatrixClientService {
  /** A failover replaces it, so don't keep a reference. */
  client: MatrixClient | null = null;
  baseUrl: string;
  ready = false;
  error: false | string = false;
  /** Why the last `init` failed, if the server has refused the account. */
  refusal?: SignInRefusedError;
  /** The address of the Tor proxy on this device. Empty while requests are sent directly. */
  torProxyUrl = "";
  /** No client may be built until the next `init`. */
  destroyed = false;
  private credentials?: MatrixCredentials;
  private handlers: Partial<MatrixEventHandlers> = {};
  /** The first sync of the current client is complete: its rooms are known. */
  private chatsReady = false;
  /** The client that was stopped last. Its running calls are handed over to the next one. */
  private formerClient?: MatrixClient;
  /** The client that has sent the last typing notice. */
  private typingClient?: MatrixClient | null;
  /** Counts the attempts to build a client. Only the latest one continues. */
  private newestBuild = 0;
  private signingIn = new AbortController();
  private readonly longPoll = new LongPoll();
  private readonly syncRequests = new SyncRequests();
  private readonly recovery = new ClientRecovery(this);
  private readonly mutex = new KeyedMutex();

  constructor(host: string = MATRIX_HOSTS[0]) {
    this.baseUrl = serverUrl(host);
  }

  setCredentials(credentials: MatrixCredentials): void {
    this.credentials = credentials;
  }

  setTorProxyUrl(url: string): void {
    this.torProxyUrl = url;
  }

  /** Sets the given handlers. Others stay as they are. */
  setHandlers(handlers: Partial<MatrixEventHandlers>): void {
    const given = Object.entries(handlers).filter(([, handler]) => handler);
    Object.assign(this.handlers, Object.fromEntries(given));
  }

  /** Repeats the pending sync request: after a change of network or a sleep of the device, its connection may be dead. */
  noticeNetworkChange(): void {
    this.longPoll.renew();
    this.client?.retryImmediately();
  }

  /** For a client that lacks rooms of the account. */
  requestFullSync(): void {
    this.syncRequests.requestFullSync();
    this.longPoll.renew();
  }

  /** Fetches all open invitations, with those from users who were ignored until now. */
  async fetchInvitations(): Promise<void> {
    const fetching = this.syncRequests.fetchInvitations();
    this.longPoll.renew();
    await fetching;
  }

  isReady(): boolean {
    return this.ready && !this.error;
  }

  /** The client knows its rooms. */
  isChatsReady(): boolean {
    return this.chatsReady;
  }

  getSyncState(): SyncStateName | null {
    return this.client?.getSyncState() ?? null;
  }

  /** The server has answered a sync: what the client knows is more than its stored state. */
  isUpToDate(): boolean {
    const state = this.getSyncState();
    return (state === "PREPARED" || state === "SYNCING") && !this.isStarting();
  }

  /** The client shows its stored state, and its first sync has neither been answered nor failed yet. */
  isStarting(): boolean {
    return !!this.client?.getSyncStateData()?.fromCache;
  }

  /** Never rejects: `isReady` and `error` tell the outcome. A later call takes over from one that still runs. */
  async init(): Promise<void> {
    this.destroyed = false;
    this.error = false;
    this.refusal = undefined;
    this.ready = false;
    import("./library").catch(() => {}); // loads while the servers are probed; `startClient` reports a failure
    const build = ++this.newestBuild;
    this.signingIn.abort(); // it may never get a response, and holds the lock of the account's sign-ins
    await this.recovery.whileBuilding(async () => {
      try {
        if (!this.recovery.failoverActive) this.baseUrl = serverUrl(await this.pingServers());
        if (build !== this.newestBuild) return;
        this.recovery.ensureWatchdog();
        this.ready = (await this.getClient()) !== null;
      } catch (error) {
        if (error instanceof SupersededError) return;
        console.error("Matrix init error:", error);
        this.error = String(error);
        if (error instanceof SignInRefusedError) this.refusal = error;
      }
    });
  }

  /**
   * Signs in and starts a client; null for a deactivated account. `refusedToken` is one that the server no longer
   * accepts. With a stored session the client starts at once, while the server still confirms it.
   */
  async getClient(refusedToken?: string | null): Promise<MatrixClient | null> {
    const build = ++this.newestBuild;
    const throwIfSuperseded = () => {
      if (build !== this.newestBuild) throw new SupersededError();
    };
    const { credentials, baseUrl } = this;
    if (!credentials) throw new Error("No credentials set");

    const stored = refusedToken ? undefined : await storedSession(credentials);
    throwIfSuperseded();
    this.signingIn = new AbortController();
    const { signal } = this.signingIn;
    const signingIn = signIn(baseUrl, credentials, { signal, throwIfSuperseded, refusedToken });
    signingIn.catch(() => {});
    const earlyClient = stored && (await this.startClient(stored, credentials, throwIfSuperseded));
    let session;
    try {
      session = await signingIn;
    } catch (error) {
      throwIfSuperseded();
      if (earlyClient) this.stopClientOnly();
      if (!(error instanceof DeactivatedError)) throw error;
      this.error = error.message;
      this.handlers.onSync?.("ERROR"); // a stopped client reports nothing
      return null;
    }
    throwIfSuperseded();
    if (earlyClient && session.accessToken === stored.accessToken && session.userId === stored.userId)
      return earlyClient;
    return await this.startClient(session, credentials, throwIfSuperseded);
  }

  private async startClient(
    session: Session,
    { username }: MatrixCredentials,
    throwIfSuperseded: () => void,
  ): Promise<MatrixClient> {
    const library = await loadLibrary();
    throwIfSuperseded(); // else the database of an account that has signed out would be created again
    const client: MatrixClient = await library.openClient(username, this.syncRequests, {
      baseUrl: this.baseUrl,
      ...session,
      fetchFn: async (input, init) => {
        try {
          return await fetchWithRateLimit(this.longPoll.fetch, input, init);
        } catch (error) {
          // A stopped client doesn't handle errors of its sync, so the rejection would be unhandled.
          const isSync = /\/sync\b/.test(String(input));
          if (isSync && init?.signal?.aborted && this.client !== client) return new Promise(() => {});
          throw error;
        }
      },
    });
    try {
      throwIfSuperseded();
    } catch (error) {
      (client.store as SyncStore).close();
      throw error;
    }

    this.stopClientOnly();
    this.client = client;
    this.ready = true; // the first sync may be complete before the sign-in is
    if (this.formerClient) library.handOverCalls(this.formerClient, client);
    this.initEvents(client, library);
    await library.startSync(client);
    if (this.client !== client) {
      client.clientRunning = true; // else the library ignores `stopClient`, since the client was stopped before
      client.stopClient();
    }
    throwIfSuperseded();
    return client;
  }

  private initEvents(client: MatrixClient, { forwardClientEvents }: typeof import("./library")): void {
    // A stopped client still processes its last response, when another account may be active already.
    const isCurrent = () => this.client === client;
    forwardClientEvents(client, {
      handlers: this.handlers,
      isCurrent,
      isSynced: () => isCurrent() && this.chatsReady,
      onSync: (state) => isCurrent() && this.handleSync(state),
      onLoggedOut: () => void this.recovery.renewSession(client),
    });
  }

  private handleSync(state: SyncStateName): void {
    if (this.client?.getSyncStateData()?.fromCache)
      void this.syncRequests.hasLostNewestEvent(this.client).then((isLost) => isLost && this.requestFullSync());
    if (state === "PREPARED" || state === "SYNCING") this.chatsReady = true;
    else if (state === "STOPPED") console.warn("[matrix] Sync stopped unexpectedly");
    this.recovery.notifySync(state);
    this.handlers.onSync?.(state);
  }

  stopClientOnly(): void {
    this.recovery.clearErrorRetry();
    if (this.client) {
      const { callEventHandler } = this.client;
      this.client.removeAllListeners();
      this.client.stopClient();
      this.client.callEventHandler = callEventHandler; // a call that still runs ends through it
      (this.client.store as SyncStore).close();
      this.formerClient = this.client;
    }
    this.client = null;
    this.chatsReady = false;
    this.ready = false;
  }

  /** Keeps credentials and handlers for a later `init`. */
  destroy(): void {
    this.destroyed = true;
    this.newestBuild++;
    this.recovery.stop();
    this.stopClientOnly();
    this.error = false;
  }

  recreateOnNextMirror(): Promise<void> {
    return this.recovery.recreateOnNextMirror();
  }

  // Requests. Most are functions in files of their own, bound to this service.

  /** The client, for requests that fail without one. */
  get runningClient(): MatrixClient {
    if (!this.client) throw new Error("Client not initialized");
    return this.client;
  }

  /** For changes that read the server's state first: those with the same key run one after the other. */
  runExclusive(key: string, change: () => Promise<void>): Promise<void> {
    return this.mutex.run(key, change);
  }

  private bind<Arguments extends unknown[], Result>(
    request: (service: MatrixClientService, ...args: Arguments) => Result,
  ) {
    return (...args: Arguments): Result => request(this, ...args);
  }

  probeHost = this.bind(probeHost);
  findLiveHost = this.bind(findLiveHost);
  pingServers = this.bind(pingServers);

  // messages
  sendEncryptedText = this.bind(messages.sendEncryptedText);
  sendReaction = this.bind(messages.sendReaction);
  sendPollStart = this.bind(messages.sendPollStart);
  sendPollResponse = this.bind(messages.sendPollResponse);
  sendPollEnd = this.bind(messages.sendPollEnd);
  redactEvent = this.bind(messages.redactEvent);

  sendText(roomId: string, text: string, transactionId?: string): Promise<string> {
    return this.sendEncryptedText(roomId, { msgtype: "m.text", body: text }, transactionId);
  }

  /** The client that has sent a typing notice also ends it, even if it was stopped because the account was left. */
  async setTyping(roomId: string, typing: boolean): Promise<void> {
    if (typing) this.typingClient = this.client;
    if (this.typingClient) await messages.sendTyping(this.typingClient, roomId, typing);
  }

  /** Moves the fully-read marker and the public receipt to the event; false when that failed. */
  async sendReadReceipt(roomId: string, eventId: string): Promise<boolean> {
    if (!this.client) return false;
    try {
      await this.client.setRoomReadMarkersHttpRequest(roomId, eventId, eventId);
      return true;
    } catch (error) {
      console.warn("[matrix-client] sendReadReceipt error:", error);
      return false;
    }
  }

  // history
  fetchHistory = this.bind(history.fetchHistory);
  fetchAllEvents = this.bind(history.fetchAllEvents);
  findSentEvent = this.bind(history.findSentEvent);
  fetchRoomEvent = this.bind(history.fetchRoomEvent);
  fetchEditIds = this.bind(history.fetchEditIds);
  fetchEventContext = this.bind(history.fetchEventContext);
  scrollback = this.bind(history.scrollback);

  // rooms
  createRoom = this.bind(rooms.createRoom);
  joinRoom = this.bind(rooms.joinRoom);
  leaveRoom = this.bind(rooms.leaveRoom);
  forgetRoom = this.bind(rooms.forgetRoom);
  sendStateEvent = this.bind(rooms.sendStateEvent);
  setPowerLevel = this.bind(rooms.setPowerLevel);
  invite = this.bind(rooms.invite);
  kick = this.bind(rooms.kick);
  ban = this.bind(rooms.ban);
  unban = this.bind(rooms.unban);
  setRoomTopic = this.bind(rooms.setRoomTopic);
  getRoomIdForAlias = this.bind(rooms.getRoomIdForAlias);
  deleteAlias = this.bind(rooms.deleteAlias);

  getRooms(): Room[] {
    return this.client?.getRooms() ?? [];
  }

  getRoom(roomId: string): Room | null {
    return this.client?.getRoom(roomId) ?? null;
  }

  // the account
  setDisplayName = this.bind(account.setDisplayName);
  setAvatarMxc = this.bind(account.setAvatarMxc);
  searchUserDirectory = this.bind(account.searchUserDirectory);
  getAccountData = this.bind(account.getAccountData);
  changeAccountData = this.bind(account.changeAccountData);
  setRoomAccountData = this.bind(account.setRoomAccountData);
  getIgnoredMatrixUserIds = this.bind(account.getIgnoredMatrixUserIds);
  isMatrixUserIgnored = this.bind(account.isMatrixUserIgnored);
  setIgnored = this.bind(account.setIgnored);
  getMutedRoomIds = this.bind(account.getMutedRoomIds);
  setRoomMuted = this.bind(account.setRoomMuted);
  countPollsAsUnread = this.bind(account.countPollsAsUnread);

  getUserId(): string | null {
    return this.client?.getUserId() ?? null;
  }

  /** Takes a user id or its local part alone. The same name on another server is another person. */
  isMe(userId: string): boolean {
    const own = this.getUserId();
    return own !== null && (userId === own || userId === matrixIdLocalPart(own));
  }

  matrixId(localPart: string, serverName?: string): string {
    return matrixId(localPart, serverName);
  }

  // files
  getMediaUploadEndpoint = this.bind(media.getMediaUploadEndpoint);
  getUploadLimit = this.bind(media.getUploadLimit);
  uploadContent = this.bind(media.uploadContent);
  uploadContentMxc = this.bind(media.uploadContentMxc);
  uploadAvatar = this.uploadContentMxc;
  getUrlPreview = this.bind(getUrlPreview);

  mxcToHttp(mxc: string): string | null {
    return this.client?.mxcUrlToHttp(mxc) || null;
  }
}

let service: MatrixClientService | undefined;

/** The only service of the page. An account switch replaces it, so call this at each use. */
export const getMatrixClientService = (): MatrixClientService => (service ??= new MatrixClientService());

export function resetMatrixClientService(): void {
  service?.destroy();
  service = undefined;
}
