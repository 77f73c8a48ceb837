/**
 * One run of the chat for one account. `start` opens the account's database, creates the Matrix client and the encryption,
 * gives them to the store "chat" and connects. `end` undoes all of it. Every step checks first whether the run has ended, so
 * two accounts never mix.
 */
import { closeChatDb, initChatDb, type ChatDbKit } from "#entities/chat/kit/index";
import { Hcrypto } from "#entities/chat/crypto/index";
import { MatrixKit } from "#entities/chat/matrix/index";
import { fetchPreview, openMediaCache } from "#entities/chat/media/index";
import type { LocalMessage } from "#entities/chat/types";
import { useChatStore } from "#entities/chat/store/index";
import { onNetworkChange } from "#shared/lib/page/connectivity";
import { bootStatus } from "#shared/lib/loading/bootStatus";
import { withTimeout } from "#shared/lib/async/timeout";
import { waitForRequiredTor } from "#shared/native/torChoice";
import { loadPlatform } from "#entities/platform/appInitializer";
import { setChannelStorage, useChannelStore } from "#entities/platform/channels/index";
import type { AccountKeys } from "../keys";
import { fetchUserInfo } from "../ownProfile";
import { holdChatLock } from "../sessions/index";
import type { AuthState } from "../state";
import { migratePeerKeys } from "./migratePeerKeys";
import { followChain } from "./chainEvents";
import { connectMatrixWithRetry } from "./connect";
import { hcryptoUser, matrixCredentials } from "./credentials";
import { runChatHooks } from "./hooks";
import { loadMemberKeys } from "./memberKeys";
import { pushDisplayName } from "./displayName";

/** A page in the background renders nothing: the start goes on without the room list. */
const ROOM_LIST_TIMEOUT_MS = 500;
const SENDING_TIMEOUT_MS = 3000;

const logFailure = (what: string) => (error: unknown) => console.warn(`[auth] ${what} failed:`, error);

export class ChatRun {
  private readonly abortController = new AbortController();
  /** The store of this run: each run has its own. */
  private readonly chat = useChatStore();
  private db: ChatDbKit | undefined;
  private hcrypto: Hcrypto | undefined;
  private retryRequest = Promise.withResolvers<void>();
  private readonly cryptoReady = Promise.withResolvers<Hcrypto>();
  private readonly chatEnded = Promise.withResolvers<void>();

  constructor(
    private readonly auth: AuthState,
    readonly account: AccountKeys,
    private readonly onSyncState: (state: string) => void,
  ) {}

  get hasEnded(): boolean {
    return this.abortController.signal.aborted;
  }

  /**
   * Resolves once the chat is connected. After a failure it can be called again; stored messages can be read and new ones
   * written meanwhile. `onConnecting` is called when the network is available, which may take long with Tor.
   */
  async start(onConnecting = () => {}): Promise<void> {
    const db = this.open();
    await withTimeout(this.chat.whenRoomsShown(), ROOM_LIST_TIMEOUT_MS, "room list").catch(() => {});
    if (this.hasEnded) return;
    const platform = await loadPlatform();
    if (this.hasEnded) return;
    const hcrypto = (this.hcrypto ??= this.createClientAndCrypto(db));
    const { service } = this.chat;
    bootStatus.setStep("matrix");
    await runChatHooks("connecting", service);
    await waitForRequiredTor();
    if (this.hasEnded) return;
    onConnecting();
    const result = await connectMatrixWithRetry(service, {
      signal: this.abortController.signal,
      waitForRetry: () => this.retryRequest.promise,
      onAttempt: (n, max) =>
        this.progress(
          n === 1 ? "Connecting to Matrix server..." : `Reconnecting to Matrix server (attempt ${n}/${max})...`,
        ),
      onAttemptFail: (n, error) => console.warn(`[auth] Matrix connect attempt ${n} failed:`, error.message),
    });
    if (this.hasEnded) return service.destroy();
    if (!result.ready) throw result.lastError ?? new Error("Matrix init failed");

    const { auth, account } = this;
    bootStatus.setStep("sync");
    auth.matrixReady.value = true;
    auth.matrixError.value = null;
    followChain(
      platform,
      account.address,
      hcrypto,
      this.abortController.signal,
      () => void fetchUserInfo(auth, { update: true }),
    );
    await runChatHooks("ready", service);
  }

  /** Replaces an attempt to connect that gets no response by a new one. */
  retry(): void {
    this.retryRequest.resolve();
    this.retryRequest = Promise.withResolvers();
  }

  private progress(text: string): void {
    if (!this.hasEnded) this.auth.matrixError.value = text;
  }

  /** Opens the account's database, so that rooms and messages can be read before the rest is created. */
  open(): ChatDbKit {
    return (this.db ??= this.openDatabase());
  }

  private openDatabase(): ChatDbKit {
    const { chat } = this;
    const { address } = this.account;
    this.progress("Initializing...");
    chat.bindAccountKeys(address);
    const cryptoReady = this.cryptoReady.promise;
    const getRoomCrypto = (roomId: string) => cryptoReady.then(() => chat.ensureRoomCrypto(roomId));
    const forget = (roomId: string, message?: LocalMessage) => {
      const eventId = message?.eventId ?? undefined;
      cryptoReady
        .then((hcrypto) => hcrypto.forgetTexts(roomId, eventId))
        .catch(logFailure("forgetting decrypted texts"));
      mediaCache.forget(roomId, message).catch(logFailure("forgetting files"));
    };
    const db = initChatDb(address, getRoomCrypto, forget, (url) => fetchPreview(chat.service, url));
    db.outbox.beforeSending = (roomId) => chat.reinvitePeer(roomId);
    chat.setChatDbKit(db);
    const mediaCache = openMediaCache(db);
    setChannelStorage(db.channels);
    void useChannelStore().hydrateFromDatabase();
    chat.loadLocalAliases().catch(logFailure("loadLocalAliases"));
    return db;
  }

  /** Creates the Matrix client and the encryption. Needs no network. */
  private createClientAndCrypto(db: ChatDbKit): Hcrypto {
    const { auth, account, chat } = this;
    const { address } = account;
    const { signal } = this.abortController;
    const { service } = chat;
    holdChatLock(address, this.chatEnded.promise);
    service.setCredentials(matrixCredentials(account));
    const matrixKit = new MatrixKit(service);

    const hcrypto = new Hcrypto();
    const own = hcryptoUser(account);
    const keysMigrated = migratePeerKeys(db.db, own.userinfo.id).catch(logFailure("keys of earlier versions"));
    hcrypto.init(own);
    hcrypto.setHelpers({
      getUsersInfo: async (ids, options) => {
        await keysMigrated;
        return await loadMemberKeys(ids, options, own.userinfo);
      },
      isTetatetChat: (room) => matrixKit.isTetatetChat(room),
      expectedMembers: chat.expectedMembers,
    });
    // this only opens the cache of decrypted texts, without which the chat works as well
    withTimeout(hcrypto.prepare(address), 10_000, "Hcrypto storage init").catch(logFailure("Hcrypto storage"));

    signal.addEventListener(
      "abort",
      onNetworkChange(({ connected }) => {
        db.outbox.setOnline(connected);
        if (connected) service.noticeNetworkChange();
      }),
    );
    chat.setHelpers(matrixKit, hcrypto);
    auth.matrixKit.value = matrixKit;
    auth.hcrypto.value = hcrypto;
    chat.listenToClient({
      onSyncState: (syncState) => {
        pushDisplayName(address, auth.userInfo.value, service);
        this.onSyncState(syncState);
      },
      onIncomingCall: (call) => void runChatHooks("incomingCall", call),
    });
    this.cryptoReady.resolve(hcrypto);
    return hcrypto;
  }

  /** Waits briefly for messages that are being sent: after a logout or switch, this tab can't send them any more. */
  async finishSending(): Promise<void> {
    const sending = this.db?.outbox.finishSending();
    if (sending) await withTimeout(sending, SENDING_TIMEOUT_MS, "sending").catch(logFailure("finishing"));
  }

  /** Stops all work of this run, then writes received data and closes the database. `beforeClosing` can still use the database. */
  async end(beforeClosing = async () => {}): Promise<void> {
    this.abortController.abort();
    const { auth } = this;
    auth.matrixReady.value = false;
    auth.matrixError.value = null;
    auth.matrixKit.value = null;
    auth.hcrypto.value?.destroy();
    auth.hcrypto.value = null;
    await runChatHooks("stop");
    this.chatEnded.resolve();
    for (const step of [beforeClosing, closeChatDb])
      await withTimeout(step(), 5000, "closing the chat").catch(logFailure("closing the chat")); // the next account waits
  }
}
