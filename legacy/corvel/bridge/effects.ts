/** Stars, hearts and fire over the page. A player that the page may have draws them. */
import { rifticker } from "../../lib/index";
import { elementsOf, forCaller, type Elements } from "../../toolkit/selection";
import type { Platform } from "../platform";

type Kind = "stars" | "hearts" | "fire";
type Done = () => void;
type Place = Record<"top" | "left" | "width" | "height", number>;
interface Look {
  opacity?: number;
  scatter?: number;
  /** In milliseconds. */
  duration?: number;
  size?: number;
  color?: string;
  /** Drawn in place of the shape. */
  symbol?: string;
  from?: { x: string; y: string };
  to?: { x: string; y: string };
}

interface EffectPlayer {
  prepare(ready: Done): void;
  effect(element: Elements, kind: Kind, look: Look, done: Done): void;
}
/**
 * Read from the global object at each use, so a script that defines the player later is still
 * found.
 */
const page = globalThis as { FX_Manager?: new (app: Platform["app"]) => EffectPlayer };

/**
 * Indexed by the rounded-down value: 3.5 takes entry 3, the grey. Values 4 and 5 lie past the end
 * and give undefined, so `lib.stars` falls back to its own "#ffa000".
 */
const STAR_COLORS = ["#FF0022", "#FF0022", "#ff2400", "#CCCCCC"];
const STARS = { width: 200, height: 300, overlap: 15 };

export class Effects {
  readonly #platform: Platform;
  manager?: EffectPlayer;
  /** One of the templates is playing. */
  animation = false;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /**
   * Without a player, or with animations switched off, `done` runs at once, so callers that clean
   * up in it still do. The first effect creates the player and plays once it is prepared; later
   * ones reuse it.
   */
  effectinternal = (element: Elements, kind: Kind, look: Look, done: Done = () => {}): void => {
    const { app, sdk } = this.#platform;
    if (!page.FX_Manager || !sdk.usersettings.meta.useanimations.value) return done();
    const play = () => void rifticker.add(() => this.manager!.effect(element, kind, look, done));
    if (this.manager) return play();
    this.manager = new page.FX_Manager(app);
    this.manager.prepare(play);
  };

  /**
   * A function and not a constant, because `mobileview` is read anew for each effect.
   */
  #cloud = (): Look => ({
    opacity: 0.9,
    scatter: 150,
    duration: this.#platform.app.mobileview ? 1400 : 1800,
    size: 20,
  });

  /**
   * The spread of `look` comes first, so the fixed values after it win over the caller's. A
   * caller's `color`, `from` and `to` get through, but a `duration` is replaced in all three.
   */
  readonly lib: Record<Kind, (element: Elements, look?: Look, done?: Done) => void> = {
    stars: (element, look, done) =>
      this.effectinternal(
        element,
        "stars",
        { ...look, opacity: 0.8, scatter: 20, duration: 900, color: look?.color || "#ffa000" },
        done,
      ),
    hearts: (element, look, done) =>
      this.effectinternal(element, "hearts", { ...look, ...this.#cloud(), color: look?.color || "#a10000" }, done),
    fire: (element, look, done) =>
      this.effectinternal(
        element,
        "fire",
        { ...look, ...this.#cloud(), color: look?.color || "#a10000", symbol: "🔥" },
        done,
      ),
  };

  /**
   * Lengths become CSS pixels: a `top` of 10 turns into "10px". The box lies over the page, and
   * without `pointerEvents: "none"` it would swallow clicks meant for what is below.
   */
  container = (place: Place): Elements => {
    const element = document.createElement("div");
    element.className = "effect";
    const sides = Object.entries(place).map(([side, length]) => [side, `${length}px`]);
    Object.assign(element.style, Object.fromEntries(sides), {
      position: "absolute",
      zIndex: "10000",
      pointerEvents: "none",
    });
    elementsOf(this.#platform.app.el?.app)[0]?.append(element);
    return forCaller(element);
  };

  /**
   * The box lives as long as the effect: it is removed before the caller's `done` runs. If nothing
   * can be played, it is added and removed within this same call.
   */
  make = (place: Place, kind: Kind, look: Look, done?: Done): void => {
    const container = this.container(place);
    this.lib[kind](container, look, () => {
      elementsOf(container)[0].remove();
      done?.();
    });
  };

  /** Answers true when there is nothing to play now. */
  breakeffect = (element?: Elements | null, done?: Done): true | undefined => {
    // A missing element or a running template ends the request here, yet `done` is still called,
    // so the caller isn't left waiting.
    if (element && !this.animation) return undefined;
    done?.();
    return true;
  };

  /**
   * The flag must be set before `make`, which may finish synchronously when animations are off.
   * Set afterwards, it would stay true and block all later templates.
   */
  #play(place: Place, kind: Kind, look: Look, done?: Done): void {
    this.animation = true;
    this.make(place, kind, look, () => {
      this.animation = false;
      done?.();
    });
  }

  /**
   * The element only has to exist; its position isn't used, as the effect covers the app's whole
   * width and height.
   */
  #overWindow(kind: Kind, color: string) {
    return (element?: Elements | null, done?: Done): void => {
      if (this.breakeffect(element, done)) return;
      const { height = 0, mobileview, width = 0 } = this.#platform.app;
      const way = mobileview
        ? { from: { x: "center", y: "top" }, to: { x: "right", y: "bottom" } }
        : { from: { x: "left", y: "bottom" }, to: { x: "center", y: "center" } };
      this.#play({ top: 0, left: 0, width, height }, kind, { color, ...way }, done);
    };
  }

  readonly templates = {
    /** Above the star that was chosen. */
    commentstars: (element: Elements | null | undefined, value: number, done?: Done): void => {
      const stars = elementsOf(element)[0]?.querySelector(".starswr");
      if (this.breakeffect(stars, done)) return;
      const { left, top, width } = stars!.getBoundingClientRect();
      // The rectangle is relative to the viewport, so the scroll offsets are added. With stars at
      // top 500 and no scrolling, the box starts at 500 + 15 - 300 = 215 and ends 15 px below
      // their upper edge. With value 3 and width 100 it moves right by 100 * 2 / 5 = 40.
      const place = {
        top: top + scrollY + STARS.overlap - STARS.height,
        left: left + scrollX + (width * (value - 1)) / 5,
        width: STARS.width,
        height: STARS.height,
      };
      this.#play(place, "stars", { color: STAR_COLORS[Math.floor(value)] }, done);
    },
    paidsubscription: this.#overWindow("fire", "#FF3B00"),
    donatehearts: this.#overWindow("hearts", "#ed1f1f"),
  };
}
