import { Parameter } from "../../../toolkit/index";
import type { Done } from "../../callbacks";
import type { Platform } from "../../platform";
import { writeText, readStored } from "../../localStorage";

const KEY = "sharessettings";
/** In blocks: a day, three days, a week, a month, half a year. */
const PERIODS = {
  1440: "periodday",
  4320: "period3day",
  10080: "period7day",
  43200: "period31day",
  262080: "period182day",
};

/** Settings that apply to all feeds. */
export class FeedSettings {
  readonly #platform: Platform;
  stor: Record<string, string> = {};
  readonly defaults = { period: "4320" };

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  forget = (): void => void (this.stor = {});

  readonly meta = {
    period: () => {
      const { e } = this.#platform.app.localization;
      const value = this.stor.period || this.defaults.period;
      return {
        name: e("period"),
        id: "period",
        type: "VALUES",
        placeholder: e("period"),
        possibleValues: Object.keys(PERIODS),
        possibleValuesLabels: Object.values(PERIODS).map((key) => e(key)),
        value,
        defaultValue: value,
      };
    },
  };

  get = (): Record<string, Parameter> => {
    const period = new Parameter(this.meta.period());
    period._onChange = (value) => {
      this.load(); // keeps other settings that are stored but not loaded yet
      this.stor.period = String(value);
      this.save();
    };
    return { period };
  };

  load = (done?: Done): void => {
    const { stor } = readStored<{ stor?: Record<string, string> }>(KEY, {});
    this.stor = stor ?? {};
    done?.(null);
  };

  save = (): void => writeText(KEY, JSON.stringify({ stor: this.stor }));
}
