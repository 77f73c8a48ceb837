/** Draws random circles and rings as a page's background. */
import { isInt, randInt, randNum, randone } from "../lib/random";

/** A random number with a random sign. It is 0 only with `mayBeZero`, or if nothing else is possible. */
export function randVal(min: number, max: number, mayBeZero = false): number {
  const areWhole = isInt(min) && isInt(max);
  const value = areWhole ? randInt(min, max) : randNum(min, max);
  const isZeroOnly = min === 0 && (max === 0 || max === 1); // `randInt(0, 1)` is always 0
  if (!value) return mayBeZero || isZeroOnly ? 0 : randVal(min, max);
  return randone() ? value : -value;
}

interface Limits {
  min?: number;
  max?: number;
}
type Feature = "radius" | "zIndex" | "hue" | "saturation" | "light" | "alpha";

export interface CirclesOptions extends Partial<Record<Feature, Limits>> {
  quantity?: number;
  /** With any other value, the mode is random for each circle. */
  fillMode?: "fill" | "ring" | "rand";
  target?: HTMLElement | null;
}

const MAX_SMALL_RADIUS = 20;

export class Circles {
  readonly #options: CirclesOptions;
  #limits!: Record<Feature, Required<Limits>>;
  #features!: Record<Feature, number>;
  #element!: HTMLElement;

  constructor(options?: CirclesOptions) {
    this.#options = typeof options === "object" && options ? options : {};
    this.init();
    this.main();
  }

  init = (): void => {
    const withLimits = (feature: Feature, min: number, max: number) => ({ min, max, ...this.#options[feature] });
    this.#limits = {
      radius: withLimits("radius", 1, this.#options.radius ? randInt(10, 50) : randInt(100, 300)),
      zIndex: withLimits("zIndex", 0, 20),
      hue: withLimits("hue", randInt(0, 180), randInt(180, 359)),
      saturation: withLimits("saturation", randInt(50, 70), randInt(70, 100)),
      light: withLimits("light", randInt(40, 50), randInt(50, 60)),
      alpha: withLimits("alpha", randNum(0.1, 0.3), randNum(0.7, 0.9)),
    };
  };

  main = (): void => {
    const { fillMode, target = document.getElementById("bg-screen"), quantity } = this.#options;
    const count = quantity ?? (this.#limits.radius.max < MAX_SMALL_RADIUS ? randInt(15, 45) : randInt(10, 25));
    const fill = fillMode === "fill" ? this.setFill : fillMode === "ring" ? this.setRing : this.setRand;
    for (let i = 0; i < count; i++) {
      this.reset();
      this.setBasics();
      fill();
      target?.append(this.#element);
    }
  };

  reset = (): void => {
    this.#element = document.createElement("div");
    const pickValue = ([feature, { min, max }]: [string, Required<Limits>]) => [
      feature,
      feature === "alpha" ? randNum(min, max) : randInt(min, max),
    ];
    this.#features = Object.fromEntries(Object.entries(this.#limits).map(pickValue));
  };

  setBasics = (): void => {
    this.#element.setAttribute("circle", "circle");
    Object.assign(this.#element.style, {
      display: "block",
      position: "absolute",
      top: `${randInt(0, 100)}%`,
      left: `${randInt(0, 100)}%`,
      zIndex: `${this.#features.zIndex}`,
      transform: "translate(-50%, -50%)",
    });
  };

  setFill = (): void => this.#shape(this.#features.radius, { backgroundColor: this.#color });

  setRing = (): void => {
    const { radius } = this.#features;
    const size = radius - randInt(0, radius);
    this.#shape(size, { backgroundColor: "transparent", border: `${radius - size}px solid ${this.#color}` });
  };

  setRand = (): void => (Math.random() > 0.49 ? this.setRing() : this.setFill());

  get #color(): string {
    const { hue, saturation, light, alpha } = this.#features;
    return `hsla(${hue}, ${saturation}%, ${light}%, ${alpha})`;
  }
  #shape(size: number, more: Partial<CSSStyleDeclaration>): void {
    const [width, height, borderRadius] = [size, size, this.#features.radius].map((length) => `${length}px`);
    Object.assign(this.#element.style, { width, height, borderRadius, ...more });
  }
}
