/** What the chain still lets an account publish in a period, and what it lacks for more. */
import { isInOlderShell } from "#entities/platform/lib/device";
import type { UserState } from "../../../sdk/index";
import type { Platform } from "../../platform";

type States = Record<string, UserState>;
/** How much is left of each kind (`post_unspent`) and how much is used (`post_spent`), with other facts. */
type State = Partial<UserState> & Record<string, unknown>;

interface Metric {
  key: string;
  vis: "scale";
  name: string;
  /** Whether little is left. */
  bad(remaining: number, limit: number): boolean;
}

interface Wanted {
  template?: "trial" | "video";
  balance?: number;
  reputation?: number;
  trial?: boolean;
}
type Lacking = Partial<Record<"balance" | "reputation" | "trial" | "canuseapplacation", boolean>>;

const atMost = (most: number) => (remaining: number) => remaining <= most;
const lastOfMany = (remaining: number, limit: number) => limit > 3 && remaining <= 1;
const METRICS: [key: string, name: string, bad: Metric["bad"]][] = [
  ["post", "spc", atMost(3)],
  ["video", "spv", lastOfMany],
  ["audio", "spa", lastOfMany],
  ["score", "ssc", atMost(7)],
  ["comment", "ccc", atMost(7)],
  ["comment_score", "crc", atMost(10)],
  ["complain", "ccpl", atMost(3)],
  ["article", "artc", lastOfMany],
];

const TEMPLATES = {
  trial: { balance: 1_000_000_000, reputation: 100, trial: true },
  video: { balance: 500_000_000, reputation: 100, trial: true },
};

export class UserStates {
  readonly #platform: Platform;
  storage = {};
  loading = {};
  /** Told of every use that is booked. */
  clbks: Record<string, (() => void) | undefined> = {};

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => {
    this.storage = {};
    this.loading = {};
    this.clbks = {};
  };

  /** Of those that a node knows, by address; of nobody after a failure. */
  get = async (addresses: string | string[], done?: (states: States) => void, isUpdate?: boolean): Promise<void> => {
    const failed = (error: unknown): States => {
      console.warn("[corvel] states not loaded:", error);
      return {};
    };
    const states = await this.#platform.app.hsdk.userState.load(addresses, isUpdate).catch(failed);
    done?.(states);
  };

  me = (done?: (state: State) => void, isUpdate?: boolean): void => {
    const { user } = this.#platform.app;
    user.isState((isSignedIn) => {
      const address = user.address.value;
      if (!isSignedIn || !address) return done?.({});
      void this.get(address, (states) => done?.((states[address] as State | undefined) ?? {}), isUpdate);
    });
  };

  meUpdate = (done?: (state: State) => void): void => this.me(done, true);

  /** Books a use of the signed-in user until the next answer of a node. */
  change = (_address: unknown, kind: string, amount = 1): void => {
    const state = this.#platform.app.hsdk.userState.getmy() as State | undefined;
    if (state) {
      const [spent, unspent] = [`${kind}_spent`, `${kind}_unspent`];
      state[spent] = (Number(state[spent]) || 0) + amount;
      state[unspent] = (Number(state[unspent]) || 1) - amount;
    }
    for (const tell of Object.values(this.clbks)) tell?.();
  };

  /** False when it may go out, else why not. */
  validationcurrent = (address: string | null | undefined, what: string): string | false => {
    const { app, sdk } = this.#platform;
    const state = app.hsdk.userState.get(address ?? sdk.address.hvra()?.address ?? "");
    if (!state) return "info";
    if (state.trial) return "trial";
    const left = { postunspent: state.post_unspent, scoreunspent: state.score_unspent }[what];
    return left !== undefined && left <= 0 && what;
  };

  metrics = (): Record<string, Metric> => {
    const { e } = this.#platform.app.localization;
    return Object.fromEntries(METRICS.map(([key, name, bad]) => [key, { key, vis: "scale", name: e(name), bad }]));
  };

  #limits(state: State, isMeant: (metric: Metric, remaining: number, limit: number) => boolean): Metric[] {
    return Object.values(this.metrics()).filter((metric) => {
      const remaining = Number(state[`${metric.key}_unspent`]);
      return isMeant(metric, remaining, remaining + Number(state[`${metric.key}_spent`]));
    });
  }
  haslowlimits = (state: State = {}): Metric[] => this.#limits(state, ({ bad }, ...amounts) => bad(...amounts));
  haszerolimits = (state: State = {}): Metric[] => this.#limits(state, (_metric, remaining) => remaining === 0);

  /** Names the first thing that the user lacks for more, nothing when all is there. */
  canincrease = (wanted: Wanted, done: (lacking: Lacking) => void): void => {
    const { balance, reputation, trial } = { ...wanted, ...(wanted.template && TEMPLATES[wanted.template]) };
    const canuseapplacation = !isInOlderShell();
    this.me((state) => {
      if (balance && (Number(state.balance) || 0) < balance) done({ balance: true, canuseapplacation });
      else if (reputation && (state.reputation ?? 0) < reputation) done({ reputation: true, canuseapplacation });
      else done(trial && !state.trial ? { trial: true } : {});
    });
  };
}
