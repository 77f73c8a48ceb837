import { SignInRefusedError } from "#entities/chat/matrix/index";
import { leaveChat } from "#entities/chat/store/index";
import { bootStatus } from "#shared/lib/loading/bootStatus";
import { onNetworkChange } from "#shared/lib/page/connectivity";
import type { AccountKeys } from "../keys";
import { activeKeys, type AuthState } from "../state";
import { ChatRun } from "./chatRun";

/** A failed start is retried with a growing delay, and at once when the device goes online or the page becomes visible. */
const FIRST_RETRY_MS = 5000;
const MAX_RETRY_MS = 60_000;
/** A server may accept the connection and never respond. After this time the user can start another attempt. */
const SLOW_AFTER_MS = 10_000;

/** Runs the chat of the active account: one `ChatRun` at a time. */
export class ChatStarter {
  private run: ChatRun | null = null;
  private starting: Promise<void> | null = null;
  private ending: Promise<void> | undefined;
  private slowTimer: ReturnType<typeof setTimeout> | undefined;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;
  private retryMs = FIRST_RETRY_MS;
  private syncStatusCallback: ((state: string) => void) | null = null;
  /** The last state that the running chat's sync has reported. */
  private syncState: string | undefined;

  constructor(
    private readonly auth: AuthState,
    private readonly onReady: () => void,
  ) {
    onNetworkChange(({ connected }) => connected && this.retryIfFailed());
    document.addEventListener("visibilitychange", () => {
      if (document.visibilityState === "visible") this.retryIfFailed();
    });
  }

  /** Calls back at once with the last state: the next one can take half a minute. */
  setSyncStatusCallback(callback: ((state: string) => void) | null): void {
    this.syncStatusCallback = callback;
    if (this.syncState) callback?.(this.syncState);
  }

  /** Opens the database of the active account ahead of the start. */
  open(): void {
    const account = activeKeys(this.auth);
    if (account) this.runOf(account).open();
  }

  private runOf(account: AccountKeys): ChatRun {
    return (this.run ??= new ChatRun(this.auth, account, (state) => {
      this.syncState = state;
      this.syncStatusCallback?.(state);
    }));
  }

  /** Starts the chat of the active account. Never rejects; callers during a start share it. */
  start(): Promise<void> {
    const account = activeKeys(this.auth);
    if (!account) {
      console.warn("[auth] initMatrix skipped: no credentials");
      this.auth.matrixError.value = "No credentials";
      return Promise.resolve();
    }
    if (this.run && this.run.account.address !== account.address) void this.stop();
    if (this.starting) {
      if (this.auth.isChatStartSlow.value) {
        this.startSlowTimer();
        this.run?.retry();
      }
      return this.starting;
    }
    if (this.auth.matrixReady.value) return Promise.resolve();
    const starting = this.startAccount(account).finally(() => {
      if (this.starting !== starting) return;
      this.starting = null;
      this.stopSlowTimer();
    });
    return (this.starting = starting);
  }

  /** Must be awaited before a logout or switch, while the account is still active. */
  async finishSending(): Promise<void> {
    await this.run?.finishSending();
  }

  /** Ends the running chat. From here on, the page has a new store "chat". */
  async stop(beforeClosing?: () => Promise<void>): Promise<void> {
    clearTimeout(this.retryTimer);
    this.stopSlowTimer();
    const { run } = this;
    this.run = null;
    this.starting = null;
    this.syncState = undefined;
    this.auth.chatStart.value = "idle";
    leaveChat();
    if (run) this.ending = run.end(beforeClosing);
    await this.ending;
  }

  private async startAccount(account: AccountKeys): Promise<void> {
    const { auth } = this;
    clearTimeout(this.retryTimer);
    const run = this.runOf(account);
    auth.chatStart.value = "starting";
    try {
      await this.ending; // of the previous account's chat
      if (run.hasEnded) return;
      await run.start(() => this.startSlowTimer());
      if (run.hasEnded) return;
      auth.chatStart.value = "ready";
      this.retryMs = FIRST_RETRY_MS;
      this.onReady();
    } catch (error) {
      if (run.hasEnded) return;
      console.error("[auth] Matrix init error:", error);
      const text = error instanceof Error ? error.message : String(error);
      auth.matrixError.value = text;
      auth.chatStart.value = "failed";
      bootStatus.setError(text, "matrix-unreachable");
      const refusal = error instanceof SignInRefusedError ? error : null;
      auth.signInRefusal.value = refusal;
      const delay = Math.max(this.retryMs, (refusal?.until ?? 0) - Date.now());
      this.retryTimer = setTimeout(() => this.retryIfFailed(), delay + Math.random() * this.retryMs);
      this.retryMs = Math.min(this.retryMs * 2, MAX_RETRY_MS);
    }
  }

  private startSlowTimer(): void {
    this.stopSlowTimer();
    this.slowTimer = setTimeout(() => void (this.auth.isChatStartSlow.value = true), SLOW_AFTER_MS);
  }

  private stopSlowTimer(): void {
    clearTimeout(this.slowTimer);
    this.auth.isChatStartSlow.value = false;
  }

  private retryIfFailed(): void {
    const { chatStart, signInRefusal } = this.auth;
    if (chatStart.value === "failed" && Date.now() >= (signInRefusal.value?.until ?? 0)) void this.start();
  }
}
