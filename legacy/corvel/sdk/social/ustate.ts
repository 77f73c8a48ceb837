/** How much an account may still publish within a period, and the requirements for higher limits. */
import { isInOlderShell } from "#entities/platform/lib/device";
import type { UserState } from "../../../sdk/index";
import type { Platform } from "../../platform";

type States = Record<string, UserState>;
/** Contains the remaining and the used amount of each kind, as `post_unspent` and `post_spent`, among other fields. */
type State = Partial<UserState> & Record<string, unknown>;

interface Metric {
  key: string;
  vis: "scale";
  name: string;
  /** Whether the remaining amount is low. */
  bad(remaining: number, limit: number): boolean;
}

interface Requirements {
  template?: "trial" | "video";
  balance?: number;
  reputation?: number;
  /** Whether the account must still be in its trial period. */
  trial?: boolean;
}
type MissingRequirement = Partial<Record<"balance" | "reputation" | "trial" | "canuseapplacation", boolean>>;

const isAtMost = (most: number) => (remaining: number) => remaining <= most;
const isLastOfMany = (remaining: number, limit: number) => limit > 3 && remaining <= 1;
const METRICS: [key: string, name: string, bad: Metric["bad"]][] = [
  ["post", "spc", isAtMost(3)],
  ["video", "spv", isLastOfMany],
  ["audio", "spa", isLastOfMany],
  ["score", "ssc", isAtMost(7)],
  ["comment", "ccc", isAtMost(7)],
  ["comment_score", "crc", isAtMost(10)],
  ["complain", "ccpl", isAtMost(3)],
  ["article", "artc", isLastOfMany],
];

const TEMPLATES = {
  trial: { balance: 1_000_000_000, reputation: 100, trial: true },
  video: { balance: 500_000_000, reputation: 100, trial: true },
};

export class UserStates {
  readonly #platform: Platform;
  storage = {};
  loading = {};
  /** Called at each change of the amounts. */
  clbks: Record<string, (() => void) | undefined> = {};

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => {
    this.storage = {};
    this.loading = {};
    this.clbks = {};
  };

  /** Calls back with the states by address. On errors, the result is empty. */
  get = async (addresses: string | string[], done?: (states: States) => void, isUpdate?: boolean): Promise<void> => {
    const onError = (error: unknown): States => {
      console.warn("[corvel] states not loaded:", error);
      return {};
    };
    const states = await this.#platform.app.hsdk.userState.load(addresses, isUpdate).catch(onError);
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

  /** Updates the amounts of the signed-in user until a node reports them again. */
  change = (_address: unknown, kind: string, amount = 1): void => {
    const state = this.#platform.app.hsdk.userState.getmy() as State | undefined;
    if (state) {
      const [spent, unspent] = [`${kind}_spent`, `${kind}_unspent`];
      state[spent] = (Number(state[spent]) || 0) + amount;
      state[unspent] = (Number(state[unspent]) || 1) - amount;
    }
    for (const listener of Object.values(this.clbks)) listener?.();
  };

  /** Returns false if the action is allowed, otherwise the reason. */
  validationcurrent = (address: string | null | undefined, what: string): string | false => {
    const { app, sdk } = this.#platform;
    const state = app.hsdk.userState.get(address ?? sdk.address.hvra()?.address ?? "");
    if (!state) return "info";
    if (state.trial) return "trial";
    const remaining = { postunspent: state.post_unspent, scoreunspent: state.score_unspent }[what];
    return remaining !== undefined && remaining <= 0 && what;
  };

  metrics = (): Record<string, Metric> => {
    const { e } = this.#platform.app.localization;
    return Object.fromEntries(METRICS.map(([key, name, bad]) => [key, { key, vis: "scale", name: e(name), bad }]));
  };

  #limits(state: State, matches: (metric: Metric, remaining: number, limit: number) => boolean): Metric[] {
    return Object.values(this.metrics()).filter((metric) => {
      const remaining = Number(state[`${metric.key}_unspent`]);
      return matches(metric, remaining, remaining + Number(state[`${metric.key}_spent`]));
    });
  }
  haslowlimits = (state: State = {}): Metric[] => this.#limits(state, ({ bad }, ...amounts) => bad(...amounts));
  haszerolimits = (state: State = {}): Metric[] => this.#limits(state, (_metric, remaining) => remaining === 0);

  /** Calls back with the first requirement that the user doesn't meet, or with an empty object. */
  canincrease = (requirements: Requirements, done: (missing: MissingRequirement) => void): void => {
    const { balance, reputation, trial } = {
      ...requirements,
      ...(requirements.template && TEMPLATES[requirements.template]),
    };
    const canuseapplacation = !isInOlderShell();
    this.me((state) => {
      if (balance && (Number(state.balance) || 0) < balance) done({ balance: true, canuseapplacation });
      else if (reputation && (state.reputation ?? 0) < reputation) done({ reputation: true, canuseapplacation });
      else done(trial && !state.trial ? { trial: true } : {});
    });
  };
}
