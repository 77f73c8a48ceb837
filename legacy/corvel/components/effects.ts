/** Animations over the page: stars, hearts and fire. They need a player that the page may have loaded. */
import { rifticker } from "../../lib/index";
import { elementsOf, forCaller, type Elements } from "../../toolkit/selection";
import type { Platform } from "../platform";

type Kind = "stars" | "hearts" | "fire";
type Done = () => void;
type Area = Record<"top" | "left" | "width" | "height", number>;
interface EffectOptions {
  opacity?: number;
  scatter?: number;
  /** In milliseconds. */
  duration?: number;
  size?: number;
  color?: string;
  /** Drawn instead of the shape. */
  symbol?: string;
  from?: { x: string; y: string };
  to?: { x: string; y: string };
}

interface EffectPlayer {
  prepare(ready: Done): void;
  effect(element: Elements, kind: Kind, options: EffectOptions, done: Done): void;
}
/**
 * The property is looked up at each effect, so a player that is loaded later is still found.
 */
const page = globalThis as { FX_Manager?: new (app: Platform["app"]) => EffectPlayer };

/**
 * Indexed by the chosen value, rounded down. Values of 4 and 5 lie past the end and give
 * undefined, so `lib.stars` uses its default `#ffa000`.
 */
const STAR_COLORS = ["#FF0022", "#FF0022", "#ff2400", "#CCCCCC"];
const STARS = { width: 200, height: 300, overlap: 15 };

/**
 * A template works out the area and calls `#play`, which guards against a second template; `make`
 * then adds a container, `lib` fills in the look and `effectinternal` hands it to the player.
 * Completion runs back through the same chain: the container goes, the flag is cleared, and the
 * caller's `done` comes last.
 */
export class Effects {
  readonly #platform: Platform;
  /**
   * Created by the first effect that may play, then reused.
   */
  manager?: EffectPlayer;
  /** Whether one of the templates is playing. */
  animation = false;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /**
   * If the player is absent or the user has turned animations off, `done` runs at once, so callers
   * continue as if the effect had ended. The first effect waits for `prepare`; later ones go
   * straight to the ticker.
   */
  effectinternal = (element: Elements, kind: Kind, options: EffectOptions, done: Done = () => {}): void => {
    const { app, sdk } = this.#platform;
    if (!page.FX_Manager || !sdk.usersettings.meta.useanimations.value) return done();
    const play = () => void rifticker.add(() => this.manager!.effect(element, kind, options, done));
    if (this.manager) return play();
    this.manager = new page.FX_Manager(app);
    this.manager.prepare(play);
  };

  /**
   * A function, so the duration follows `mobileview` at the time of each effect.
   */
  #cloudOptions = (): EffectOptions => ({
    opacity: 0.9,
    scatter: 150,
    duration: this.#platform.app.mobileview ? 1400 : 1800,
    size: 20,
  });

  /**
   * Presets are spread after the caller's options and win over them. A caller can choose the
   * color, and pass what a preset doesn't set, such as `from` and `to`.
   */
  readonly lib: Record<Kind, (element: Elements, options?: EffectOptions, done?: Done) => void> = {
    stars: (element, options, done) =>
      this.effectinternal(
        element,
        "stars",
        { ...options, opacity: 0.8, scatter: 20, duration: 900, color: options?.color || "#ffa000" },
        done,
      ),
    hearts: (element, options, done) =>
      this.effectinternal(
        element,
        "hearts",
        { ...options, ...this.#cloudOptions(), color: options?.color || "#a10000" },
        done,
      ),
    fire: (element, options, done) =>
      this.effectinternal(
        element,
        "fire",
        { ...options, ...this.#cloudOptions(), color: options?.color || "#a10000", symbol: "🔥" },
        done,
      ),
  };

  /**
   * Takes the lengths as numbers of pixels. Clicks pass through to the page below, because the
   * element ignores the pointer. Without an app element it stays outside the document.
   */
  container = (area: Area): Elements => {
    const element = document.createElement("div");
    element.className = "effect";
    const sides = Object.entries(area).map(([side, length]) => [side, `${length}px`]);
    Object.assign(element.style, Object.fromEntries(sides), {
      position: "absolute",
      zIndex: "10000",
      pointerEvents: "none",
    });
    elementsOf(this.#platform.app.el?.app)[0]?.append(element);
    return forCaller(element);
  };

  /**
   * Removes the container before calling `done`, also when nothing was played.
   */
  make = (area: Area, kind: Kind, options: EffectOptions, done?: Done): void => {
    const container = this.container(area);
    this.lib[kind](container, options, () => {
      elementsOf(container)[0].remove();
      done?.();
    });
  };

  /** Returns true if no effect can start now. */
  breakeffect = (element?: Elements | null, done?: Done): true | undefined => {
    // A refused effect isn't queued, but its `done` still runs, so the caller isn't left waiting.
    if (element && !this.animation) return undefined;
    done?.();
    return true;
  };

  #play(area: Area, kind: Kind, options: EffectOptions, done?: Done): void {
    // Has to be set before `make`: without a player the callback runs synchronously, and setting
    // the flag afterwards would block all later templates.
    this.animation = true;
    this.make(area, kind, options, () => {
      this.animation = false;
      done?.();
    });
  }

  #overWindow(kind: Kind, color: string) {
    return (element?: Elements | null, done?: Done): void => {
      if (this.breakeffect(element, done)) return;
      // Read when the effect starts, so it covers the window at its current size.
      const { height = 0, mobileview, width = 0 } = this.#platform.app;
      const direction = mobileview
        ? { from: { x: "center", y: "top" }, to: { x: "right", y: "bottom" } }
        : { from: { x: "left", y: "bottom" }, to: { x: "center", y: "center" } };
      this.#play({ top: 0, left: 0, width, height }, kind, { color, ...direction }, done);
    };
  }

  readonly templates = {
    /** Plays above the star that the user chose. */
    commentstars: (element: Elements | null | undefined, value: number, done?: Done): void => {
      const stars = elementsOf(element)[0]?.querySelector(".starswr");
      if (this.breakeffect(stars, done)) return;
      const { left, top, width } = stars!.getBoundingClientRect();
      // The rectangle is relative to the viewport, so the scroll offsets turn it into page
      // coordinates. For value 3 and a row 100 wide at left 40, top 500, unscrolled, the area
      // starts at left 40 + 100 * 2 / 5 = 80 and top 500 + 15 - 300 = 215. It ends at 515, 15
      // pixels into the row.
      const area = {
        top: top + scrollY + STARS.overlap - STARS.height,
        left: left + scrollX + (width * (value - 1)) / 5,
        width: STARS.width,
        height: STARS.height,
      };
      this.#play(area, "stars", { color: STAR_COLORS[Math.floor(value)] }, done);
    },
    paidsubscription: this.#overWindow("fire", "#FF3B00"),
    donatehearts: this.#overWindow("hearts", "#ed1f1f"),
  };
}
