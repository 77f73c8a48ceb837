/**
 * Brings a new account to the chain: waits for its coins, publishes its profile, and waits until a block has it. The checks
 * resume after a reload. Their delay grows, but a new block, a transaction or a restored connection causes one at once.
 */
import { onNetworkChange } from "#shared/lib/page/connectivity";
import { Timers } from "#shared/lib/async/timers";
import { withTimeout } from "#shared/lib/async/timeout";
import { getLastTransactionNode, onChainActivity } from "../chatStart/chainEvents";
import { ownPublicKeys, type AccountKeys } from "../keys";
import { loadPlatform } from "#entities/platform/appInitializer";
import { extractErrorCode } from "#entities/platform/errorCode";
import { tryExclusive } from "#entities/platform/queue/tabLocks";
import { activeKeys, type AuthState } from "../state";
import { PausableTimer } from "./pausableTimer";
import { isRegistering } from "./state";

const FIRST_DELAY_MS = 3000;
const MAX_DELAY_MS = 60_000;
const POLL_TIMEOUT_MS = 30 * 60_000;
const CLOCK_INTERVAL_MS = 1000;
const SLEEP_THRESHOLD_MS = 10_000;
const NAME_REFUSED = 18;
/**
 * Errors that need no message, since a later check succeeds: another tab is sending the profile, no node has accepted it yet, or
 * only one proxy knows the new coins so far.
 */
const TRANSIENT_ERRORS = new Set<unknown>([
  "actions_tryingsend",
  "actions_waitConfirmation",
  "actions_alreadyCheckConfirmation",
  "-5",
]);

/** The state between `start` and `stop`. Responses to requests of an earlier run are ignored. */
interface Run {
  readonly abortController: AbortController;
  delay: number;
  isChecking: boolean;
}

const withLimit = <T>(work: Promise<T>, label: string) => withTimeout(work, 15_000, label);

/** Only one tab may check at a time: else two would publish the profile. */
const runAlone = (step: () => Promise<boolean>) => tryExclusive("kavro-chat:registration", "actions_tryingsend", step);

export class RegistrationPoll {
  private run: Run | null = null;
  /** The node that accepted the profile. */
  private node: string | undefined;
  private readonly timers = new Timers();

  constructor(
    private readonly auth: AuthState,
    private readonly onConfirmed: () => void,
  ) {}

  get isRunning(): boolean {
    return this.run !== null;
  }

  start(): void {
    this.stop();
    const { auth } = this;
    const clock = new PausableTimer();
    const abortController = new AbortController();
    const { signal } = abortController;
    const run: Run = { abortController, delay: FIRST_DELAY_MS, isChecking: false };
    this.run = run;
    auth.registrationErrorMessage.value = null;
    auth.registrationPhase.value = auth.registrationProfile.value ? "init" : "confirming";

    const checkNow = () => {
      run.delay = FIRST_DELAY_MS;
      void this.check(run);
    };
    signal.addEventListener("abort", onChainActivity(checkNow));
    signal.addEventListener(
      "abort",
      onNetworkChange(({ connected }) => connected && checkNow()),
    );
    let lastTick = Date.now();
    this.timers.repeat("clock", CLOCK_INTERVAL_MS, () => {
      const now = Date.now();
      if (document.hidden || now - lastTick > SLEEP_THRESHOLD_MS) {
        clock.pause(lastTick); // a hidden page or a sleeping device hardly checks
        clock.resume(now);
      }
      lastTick = now;
      auth.registrationPollElapsedMs.value = clock.elapsed(now);
    });
    void this.check(run);
  }

  stop(): void {
    this.run?.abortController.abort();
    this.run = null;
    this.timers.clearAll();
    this.auth.registrationPollAttempt.value = 0;
    this.auth.registrationPollElapsedMs.value = 0;
  }

  private async check(run: Run): Promise<void> {
    if (this.run !== run || run.isChecking) return;
    const { auth } = this;
    const account = activeKeys(auth);
    if (!account) return this.stop();
    if (auth.registrationPollElapsedMs.value > POLL_TIMEOUT_MS) return this.giveUp();

    run.isChecking = true;
    auth.registrationPollAttempt.value++;
    try {
      const step = () => (auth.registrationProfile.value ? this.publish(run, account) : this.isConfirmed(account));
      const isDone = isRegistering(auth, account.address) && (await runAlone(step)); // the user may have switched accounts
      if (this.run !== run) return;
      auth.registrationErrorMessage.value = null;
      if (isDone) return this.onConfirmed();
    } catch (error) {
      if (this.run !== run) return;
      console.warn("[auth] registration:", error);
      if (auth.registrationProfile.value && extractErrorCode(error) === NAME_REFUSED) return this.refuseName();
      auth.registrationErrorMessage.value = TRANSIENT_ERRORS.has(error) ? null : "network";
    } finally {
      run.isChecking = false;
    }
    this.timers.start("check", run.delay, () => void this.check(run));
    run.delay = Math.min(run.delay * 2, MAX_DELAY_MS);
  }

  /** Resolves to true when the chain has the profile already, for example one sent before a reload. */
  private async publish(run: Run, account: AccountKeys): Promise<boolean> {
    const { address, privateKey } = account;
    const { auth } = this;
    const platform = await loadPlatform();
    const profile = auth.registrationProfile.value!;
    if (await this.hasProfile(account)) return true;
    if (!(await withLimit(platform.checkUnspents(address, getLastTransactionNode()), "checkUnspents"))) return false;
    if (this.run !== run) return false;

    auth.registrationPhase.value = "broadcasting";
    await withLimit(platform.syncNodeTime(), "syncNodeTime");
    if (this.run !== run) return false;
    this.node = await platform.registerUserProfile(address, profile, ownPublicKeys(privateKey));
    if (this.run !== run) return false;
    run.delay = FIRST_DELAY_MS;
    auth.registrationPollAttempt.value = 0;
    auth.registrationProfile.value = null;
    auth.registrationPhase.value = "confirming";
    return false;
  }

  private async isConfirmed(account: AccountKeys): Promise<boolean> {
    const platform = await loadPlatform();
    const { node } = this;
    if (platform.getAccountRegistrationStatus() === "registered") return true;
    return (!!node && (await platform.checkUserRegistered(account.address, node))) || this.hasProfile(account);
  }

  /** Checks the keys, too: a proxy can make up a profile, but doesn't know the keys before they are published. */
  private async hasProfile({ address, privateKey }: AccountKeys): Promise<boolean> {
    const platform = await loadPlatform();
    const [profile] = await withLimit(platform.loadUsersInfoRaw([address]), "getuserprofile");
    return profile?.k === ownPublicKeys(privateKey).join();
  }

  private giveUp(): void {
    this.stop();
    this.auth.registrationErrorMessage.value = "timeout";
    this.auth.registrationPhase.value = "error";
  }

  /** Keeps the profile, since the user only has to change its name. */
  private refuseName(): void {
    this.stop();
    this.auth.registrationPhase.value = "error";
    this.auth.registrationPending.value = false;
  }
}
