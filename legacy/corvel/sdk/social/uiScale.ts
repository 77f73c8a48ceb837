/** The zoom level of the page in the older client's desktop shell. */
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import type { Done } from "../../callbacks";
import type { Platform } from "../../platform";
import { writeText, readText } from "../../localStorage";

const KEY = "uiscale";
/** The zoom in percent, and the key of its name. */
const SCALES = {
  small: [75, "uiSmallSetting"],
  normal: [100, "uiNormalSetting"],
  large: [125, "uiLargeSetting"],
  extraLarge: [150, "uiXLargeSetting"],
} as const;

/** By `keyCode`: minus and plus, also on the number pad. */
const STEPS: Record<number, 1 | -1> = { 189: -1, 109: -1, 187: 1, 107: 1 };

export class UiScale {
  readonly #platform: Platform;
  readonly default = "normal";
  current?: string;
  #isLocked = false;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  get all(): Record<string, { name: string; scale: number }> {
    const { e } = this.#platform.app.localization;
    const named = Object.entries(SCALES).map(([id, [scale, name]]) => [id, { name: e(name), scale }]);
    return Object.fromEntries(named);
  }

  load = (done?: Done): void => {
    this.current = readText(KEY) || this.default;
    this.set();
    done?.(null);
  };

  save = (): void => writeText(KEY, this.current);

  set = (name = this.current || this.default): void => {
    if (!desktopIpc || !Object.hasOwn(SCALES, name)) return;
    document.documentElement.style.zoom = `${SCALES[name as keyof typeof SCALES][0]}%`;
    this.current = name;
    this.save();
  };

  /** The handlers are added only once, even if this is called again after a restart. */
  listenScalingEvents = (): void => {
    addEventListener("keydown", this.#onKey);
    addEventListener("wheel", this.#onWheel);
  };

  #step(by: 1 | -1): void {
    const names = Object.keys(SCALES);
    this.set(names[names.indexOf(this.current ?? "") + by]);
  }

  #onKey = ({ ctrlKey, metaKey, keyCode }: KeyboardEvent): void => {
    if ((ctrlKey || metaKey) && STEPS[keyCode]) this.#step(STEPS[keyCode]);
  };

  #onWheel = ({ ctrlKey, metaKey, deltaY }: WheelEvent): void => {
    const isScaling = ctrlKey || metaKey;
    if (isScaling !== this.#isLocked) document.documentElement.classList.toggle("scroll-lock", isScaling);
    this.#isLocked = isScaling;
    if (isScaling) this.#step(deltaY < 0 ? 1 : -1);
  };
}
