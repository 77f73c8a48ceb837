/**
 * Takes a new account to the chain: waits for its coins, publishes its profile, and waits until the chain has it. It goes
 * on after a reload, and looks at once when the chain moves or the network comes back.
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
const LONGEST_DELAY_MS = 60_000;
const GIVE_UP_MS = 30 * 60_000;
const TICK_MS = 1000;
const SLEPT_MS = 10_000;
const NAME_REFUSED = 18;
/**
 * What passes: another tab sends the profile, or no server has taken it yet and it's handed over again in a minute. And coins that only
 * one proxy knows are made up, or new.
 */
const PASSING = new Set<unknown>([
  "actions_tryingsend",
  "actions_waitConfirmation",
  "actions_alreadyCheckConfirmation",
  "-5",
]);

/** What one run of the poll knows. A new run makes the older one's answers worthless. */
interface Run {
  readonly ending: AbortController;
  delay: number;
  isLooking: boolean;
}

const limited = <T>(work: Promise<T>, label: string) => withTimeout(work, 15_000, label);

/** One tab at a time, or two would publish the profile. */
const alone = (step: () => Promise<boolean>) => tryExclusive("kavro-chat:registration", "actions_tryingsend", step);

export class RegistrationPoll {
  private run: Run | null = null;
  /** The one that took the profile. */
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
    const ending = new AbortController();
    const run: Run = { ending, delay: FIRST_DELAY_MS, isLooking: false };
    this.run = run;
    auth.registrationErrorMessage.value = null;
    auth.registrationPhase.value = auth.registrationProfile.value ? "init" : "confirming";

    const kick = () => {
      run.delay = FIRST_DELAY_MS;
      void this.look(run);
    };
    ending.signal.addEventListener("abort", onChainActivity(kick));
    ending.signal.addEventListener(
      "abort",
      onNetworkChange(({ connected }) => connected && kick()),
    );
    let last = Date.now();
    this.timers.repeat("clock", TICK_MS, () => {
      const now = Date.now();
      if (document.hidden || now - last > SLEPT_MS) {
        clock.pause(last); // while the page is hidden or the device sleeps, it hardly looks
        clock.resume(now);
      }
      last = now;
      auth.registrationPollElapsedMs.value = clock.elapsed(now);
    });
    void this.look(run);
  }

  stop(): void {
    this.run?.ending.abort();
    this.run = null;
    this.timers.clearAll();
    this.auth.registrationPollAttempt.value = 0;
    this.auth.registrationPollElapsedMs.value = 0;
  }

  private async look(run: Run): Promise<void> {
    if (this.run !== run || run.isLooking) return;
    const { auth } = this;
    const account = activeKeys(auth);
    if (!account) return this.stop();
    if (auth.registrationPollElapsedMs.value > GIVE_UP_MS) return this.giveUp();

    run.isLooking = true;
    auth.registrationPollAttempt.value++;
    try {
      const step = () => (auth.registrationProfile.value ? this.publish(run, account) : this.isConfirmed(account));
      const isDone = isRegistering(auth, account.address) && (await alone(step)); // another may be the active one for now
      if (this.run !== run) return;
      auth.registrationErrorMessage.value = null;
      if (isDone) return this.onConfirmed();
    } catch (error) {
      if (this.run !== run) return;
      console.warn("[auth] registration:", error);
      if (auth.registrationProfile.value && extractErrorCode(error) === NAME_REFUSED) return this.refuseName();
      auth.registrationErrorMessage.value = PASSING.has(error) ? null : "network";
    } finally {
      run.isLooking = false;
    }
    this.timers.start("look", run.delay, () => void this.look(run));
    run.delay = Math.min(run.delay * 2, LONGEST_DELAY_MS);
  }

  /** Answers true when the profile has reached the chain already, in an earlier page for example. */
  private async publish(run: Run, account: AccountKeys): Promise<boolean> {
    const { address, privateKey } = account;
    const { auth } = this;
    const platform = await loadPlatform();
    const profile = auth.registrationProfile.value!;
    if (await this.hasProfile(account)) return true;
    if (!(await limited(platform.checkUnspents(address, getLastTransactionNode()), "checkUnspents"))) return false;
    if (this.run !== run) return false;

    auth.registrationPhase.value = "broadcasting";
    await limited(platform.syncNodeTime(), "syncNodeTime");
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

  /** One with the account's keys, which nobody can make up before they are published. */
  private async hasProfile({ address, privateKey }: AccountKeys): Promise<boolean> {
    const platform = await loadPlatform();
    const [profile] = await limited(platform.loadUsersInfoRaw([address]), "getuserprofile");
    return profile?.k === ownPublicKeys(privateKey).join();
  }

  private giveUp(): void {
    this.stop();
    this.auth.registrationErrorMessage.value = "timeout";
    this.auth.registrationPhase.value = "error";
  }

  /** The profile stays: only its name has to change. */
  private refuseName(): void {
    this.stop();
    this.auth.registrationPhase.value = "error";
    this.auth.registrationPending.value = false;
  }
}
