/** The node method that loads the main feed. The user can choose it. */
import type { Done } from "../../callbacks";
import type { Platform } from "../../platform";
import { writeText, readText } from "../../localStorage";

const KEY = "lentaMethod";

export class FeedMethod {
  readonly #platform: Platform;
  readonly all: Record<string, string> = { hierarchical: "hierarchical", historical: "historical" };
  readonly default = "hierarchical";
  current?: string;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  get = (): string | undefined =>
    this.current && Object.hasOwn(this.all, this.current) ? this.all[this.current] : undefined;

  set = (method = this.current || this.default): void => {
    if (!Object.hasOwn(this.all, method)) return;
    this.current = method;
    for (const listener of Object.values(this.#platform.sdk.categories.clbks.selected)) listener?.();
    this.save();
  };

  load = (done?: Done): void => {
    this.current = readText(KEY) || this.default;
    this.set();
    done?.(null);
  };

  save = (): void => writeText(KEY, this.current);
}
