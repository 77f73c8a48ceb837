/** Lets an element follow the finger, and does something when it has gone far enough. */
import { elementsOf, type Elements } from "./selection";

type Direction = "up" | "down" | "left" | "right";

interface SwipeDirection {
  /** How far the finger must have gone before the element moves. */
  trueshold?: number;
  /** How far it must have gone for the callback; any way is enough without it. */
  distance?: number;
  clbk?(): void;
  positionclbk?(distance: number, event?: Event): void;
  /** Whether the gesture may begin here and now. */
  constraints?(event: TouchEvent): unknown;
  /** Added to the way that the element goes. */
  basevalue?(): number;
  /** The callback comes during the movement already. */
  endmove?: boolean;
  cancellable?: boolean;
  restrict?: boolean;
}

export interface SwipeOptions {
  el: Elements;
  /** What moves, when that is another element. */
  transformel?: Elements;
  directions?: Partial<Record<Direction, SwipeDirection>>;
  /** These change nothing: the page scrolls wherever no swipe begins. */
  allowPageScroll?: string | boolean;
  preventDefaultEvents?: boolean;
}

const THRESHOLD = 30;
const BACK_MS = 100;
/** A gesture that the browser breaks off still counts where so little was asked for. */
const SHORT = 50;

export class SwipeParallaxNew {
  destroyed = false;
  readonly #watched: HTMLElement[];
  readonly #moved: HTMLElement[];
  readonly #directions: SwipeOptions["directions"];
  readonly #ended = new AbortController();
  #start?: { x: number; y: number };
  /** Of the running gesture: null when it belongs to the page. */
  #locked?: Direction | null;
  #distance = 0;

  constructor({ el, transformel = el, directions = {} }: SwipeOptions) {
    this.#watched = elementsOf(el);
    this.#moved = elementsOf(transformel);
    this.#directions = directions;
  }

  init = (): this => {
    const { signal } = this.#ended;
    for (const element of this.#watched) {
      element.addEventListener("touchstart", this.#begin, { signal, passive: true });
      element.addEventListener("touchmove", this.#move, { signal, passive: false });
      element.addEventListener("touchend", () => this.#end(true), { signal });
      element.addEventListener("touchcancel", () => this.#end(false), { signal });
    }
    return this;
  };

  destroy = (): void => {
    this.#ended.abort();
    this.destroyed = true;
  };

  /** Brings the element back to its place. */
  clear = (): void => {
    for (const { style } of this.#moved) {
      if (!style.transform) continue;
      style.transition = `transform ${BACK_MS}ms`;
      style.transform = "";
      setTimeout(() => (style.transition = ""), BACK_MS);
    }
    for (const direction of Object.values(this.#directions!)) direction.positionclbk?.(0);
  };

  #begin = ({ touches }: TouchEvent): void => {
    if (this.#locked) this.#end(false); // by a second finger
    const [{ clientX: x, clientY: y }] = touches;
    this.#start = touches.length === 1 ? { x, y } : undefined;
    this.#locked = undefined;
  };

  #move = (event: TouchEvent): void => {
    if (!this.#start || this.#locked === null) return;
    const [{ clientX, clientY }] = event.touches;
    const [x, y] = [clientX - this.#start.x, clientY - this.#start.y];
    const isAcross = Math.abs(x) > Math.abs(y);
    const heading: Direction = isAcross ? (x < 0 ? "left" : "right") : y < 0 ? "up" : "down";
    const name = this.#locked ?? heading;
    const direction = this.#directions![name];
    if (!this.#locked && (!direction || (direction.constraints && !direction.constraints(event)))) {
      this.#locked = null;
      return;
    }
    // the page would scroll, and the browser take the gesture away
    if (event.cancelable) event.preventDefault();
    event.stopPropagation();
    if (heading !== name) return this.#end(false);
    this.#distance = Math.abs(isAcross ? x : y);
    if (this.#distance <= (direction!.trueshold ?? THRESHOLD)) return;
    this.#locked = name;
    this.#follow(name, event);
  };

  #follow(name: Direction, event: TouchEvent): void {
    const { positionclbk, basevalue, endmove, distance = 0, clbk } = this.#directions![name]!;
    positionclbk?.(this.#distance, event);
    const sign = name === "left" || name === "up" ? -1 : 1;
    const way = Math.trunc(sign * this.#distance + (basevalue?.() ?? 0)) || 0;
    const place = name === "left" || name === "right" ? `${way}px, 0, 0` : `0, ${way}px, 0`;
    for (const { style } of this.#moved) {
      style.transition = "";
      style.transform = `translate3d(${place})`;
    }
    if (!endmove || this.#distance <= distance) return;
    clbk?.();
    this.#reset();
  }

  /** `isWhole`: the finger was lifted. */
  #end = (isWhole: boolean): void => {
    const direction = this.#locked && this.#directions![this.#locked];
    const way = this.#distance;
    this.#reset();
    if (!direction) return;
    const { clbk, distance } = direction;
    const counts = isWhole || (distance !== undefined && distance < SHORT);
    if (counts && way > (distance ?? 0)) clbk?.();
  };

  /** What is left of the gesture does nothing. */
  #reset(): void {
    if (this.#locked) this.clear();
    this.#locked = null;
    this.#distance = 0;
  }
}
