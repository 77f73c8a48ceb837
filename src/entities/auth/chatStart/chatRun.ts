/**
 * One start of the chat for one account: builds the engine's parts in order, joins them to the store "chat", connects,
 * and starts the account's background work. `end` undoes all of it; a run that ended while it was waiting does nothing
 * more, so two accounts never mix.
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
import { whenTorLetsThrough } from "#shared/native/torChoice";
import { loadPlatform } from "#entities/platform/appInitializer";
import { setChannelStorage, useChannelStore } from "#entities/platform/channels/index";
import type { AccountKeys } from "../keys";
import { fetchUserInfo } from "../ownProfile";
import { stayUntil } from "../sessions/index";
import type { AuthState } from "../state";
import { carryKeysOver } from "./carryKeysOver";
import { followChain } from "./chainEvents";
import { connectMatrixWithRetry } from "./connect";
import { hcryptoUser, matrixCredentials } from "./credentials";
import { runChatHooks } from "./hooks";
import { loadMemberKeys } from "./memberKeys";
import { pushDisplayName } from "./displayName";

/** The start goes on without the list when a page in the background draws nothing. */
const LIST_LIMIT_MS = 500;
const SENDING_LIMIT_MS = 3000;

const logged = (what: string) => (error: unknown) => console.warn(`[auth] ${what} failed:`, error);

export class ChatRun {
  private readonly ending = new AbortController();
  /** The account's own store, for as long as this run lasts. */
  private readonly chat = useChatStore();
  private db: ChatDbKit | undefined;
  private hcrypto: Hcrypto | undefined;
  private givingUp = Promise.withResolvers<void>();
  private readonly encryption = Promise.withResolvers<Hcrypto>();
  private readonly leaving = Promise.withResolvers<void>();

  constructor(
    private readonly auth: AuthState,
    readonly account: AccountKeys,
    private readonly onSyncState: (state: string) => void,
  ) {}

  get ended(): boolean {
    return this.ending.signal.aborted;
  }

  /**
   * Resolves when the chat is connected, throws when it could not be. May then be called again: what is stored can be read
   * and texts can be written meanwhile. `onConnecting` is called once requests can get through.
   */
  async start(onConnecting = () => {}): Promise<void> {
    const db = this.open();
    await withTimeout(this.chat.whenRoomsShown(), LIST_LIMIT_MS, "room list").catch(() => {});
    if (this.ended) return;
    const platform = await loadPlatform();
    if (this.ended) return;
    const hcrypto = (this.hcrypto ??= this.build(db));
    const { service } = this.chat;
    bootStatus.setStep("matrix");
    await runChatHooks("connecting", service);
    await whenTorLetsThrough();
    if (this.ended) return;
    onConnecting();
    const result = await connectMatrixWithRetry(service, {
      signal: this.ending.signal,
      givesUp: () => this.givingUp.promise,
      onAttempt: (n, max) =>
        this.progress(
          n === 1 ? "Connecting to Matrix server..." : `Reconnecting to Matrix server (attempt ${n}/${max})...`,
        ),
      onAttemptFail: (n, error) => console.warn(`[auth] Matrix connect attempt ${n} failed:`, error.message),
    });
    if (this.ended) return service.destroy();
    if (!result.ready) throw result.lastError ?? new Error("Matrix init failed");

    const { auth, account } = this;
    bootStatus.setStep("sync");
    auth.matrixReady.value = true;
    auth.matrixError.value = null;
    followChain(
      platform,
      account.address,
      hcrypto,
      this.ending.signal,
      () => void fetchUserInfo(auth, { update: true }),
    );
    await runChatHooks("ready", service);
  }

  /** Begins a new attempt to connect in place of the one that gets no answer. */
  tryAgain(): void {
    this.givingUp.resolve();
    this.givingUp = Promise.withResolvers();
  }

  private progress(text: string): void {
    if (!this.ended) this.auth.matrixError.value = text;
  }

  /** Opens what the device has of the account: rooms and messages can be read before anything else is made. */
  open(): ChatDbKit {
    return (this.db ??= this.openDatabase());
  }

  private openDatabase(): ChatDbKit {
    const { chat } = this;
    const { address } = this.account;
    this.progress("Initializing...");
    chat.bindAccountKeys(address);
    const encryption = this.encryption.promise;
    const getRoomCrypto = (roomId: string) => encryption.then(() => chat.ensureRoomCrypto(roomId));
    const forget = (roomId: string, message?: LocalMessage) => {
      const eventId = message?.eventId ?? undefined;
      encryption.then((hcrypto) => hcrypto.forgetTexts(roomId, eventId)).catch(logged("forgetting decrypted texts"));
      files.forget(roomId, message).catch(logged("forgetting files"));
    };
    const db = initChatDb(address, getRoomCrypto, forget, (url) => fetchPreview(chat.service, url));
    db.outbox.beforeSending = (roomId) => chat.reinvitePeer(roomId);
    chat.setChatDbKit(db);
    const files = openMediaCache(db);
    setChannelStorage(db.channels);
    void useChannelStore().hydrateFromDatabase();
    chat.loadLocalAliases().catch(logged("loadLocalAliases"));
    return db;
  }

  /** The rest that needs no network. */
  private build(db: ChatDbKit): Hcrypto {
    const { auth, account, chat } = this;
    const { address } = account;
    const { signal } = this.ending;
    const { service } = chat;
    stayUntil(address, this.leaving.promise);
    service.setCredentials(matrixCredentials(account));
    const matrixKit = new MatrixKit(service);

    const hcrypto = new Hcrypto();
    const own = hcryptoUser(account);
    const keysCarriedOver = carryKeysOver(db.db, own.userinfo.id).catch(logged("keys of earlier versions"));
    hcrypto.init(own);
    hcrypto.setHelpers({
      getUsersInfo: async (ids, options) => {
        await keysCarriedOver;
        return await loadMemberKeys(ids, options, own.userinfo);
      },
      isTetatetChat: (room) => matrixKit.isTetatetChat(room),
      expectedMembers: chat.expectedMembers,
    });
    // a cache of decrypted texts: the chat works without it
    withTimeout(hcrypto.prepare(address), 10_000, "Hcrypto storage init").catch(logged("Hcrypto storage"));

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
    this.encryption.resolve(hcrypto);
    return hcrypto;
  }

  /** Gives a text that was sent just now a moment to get out: in this tab nobody sends it once the account is left. */
  async finishSending(): Promise<void> {
    const sending = this.db?.outbox.finishSending();
    if (sending) await withTimeout(sending, SENDING_LIMIT_MS, "sending").catch(logged("finishing"));
  }

  /**
   * Leaves the account: nothing of this run goes on, and what was received is written before the database closes.
   * `beforeClosing` still has the database.
   */
  async end(beforeClosing = async () => {}): Promise<void> {
    this.ending.abort();
    const { auth } = this;
    auth.matrixReady.value = false;
    auth.matrixError.value = null;
    auth.matrixKit.value = null;
    auth.hcrypto.value?.destroy();
    auth.hcrypto.value = null;
    await runChatHooks("stop");
    this.leaving.resolve();
    for (const leave of [beforeClosing, closeChatDb])
      await withTimeout(leave(), 5000, "leaving the chat").catch(logged("leaving the chat")); // the next account waits
  }
}
