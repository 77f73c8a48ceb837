/** Moves an element with the finger, and calls back when it was swiped far enough. */
import { elementsOf, type Elements } from "./selection";

type Direction = "up" | "down" | "left" | "right";

interface SwipeDirection {
  /** How far the finger must move before the element follows. */
  trueshold?: number;
  /** How far the finger must move for the callback. By default, any distance is enough. */
  distance?: number;
  clbk?(): void;
  positionclbk?(distance: number, event?: Event): void;
  /** Whether the swipe may start. */
  constraints?(event: TouchEvent): unknown;
  /** An offset for the element's position. */
  basevalue?(): number;
  /** Calls back as soon as the distance is reached, not when the finger is lifted. */
  endmove?: boolean;
  /** These two have no effect. */
  cancellable?: boolean;
  restrict?: boolean;
}

export interface SwipeOptions {
  el: Elements;
  /** The element to move. Defaults to `el`. */
  transformel?: Elements;
  directions?: Partial<Record<Direction, SwipeDirection>>;
  /** These options have no effect: the page scrolls unless a swipe starts. */
  allowPageScroll?: string | boolean;
  preventDefaultEvents?: boolean;
}

const DEFAULT_THRESHOLD = 30;
const RETURN_MS = 100;
/** If the browser cancels the touch, a swipe still counts if its required distance is below this. */
const MAX_CANCELLED_DISTANCE = 50;

export class SwipeParallaxNew {
  destroyed = false;
  readonly #touchTargets: HTMLElement[];
  readonly #movedElements: HTMLElement[];
  readonly #directions: SwipeOptions["directions"];
  readonly #listeners = new AbortController();
  #start?: { x: number; y: number };
  /** The direction of the current swipe, or null if the touch scrolls the page. */
  #direction?: Direction | null;
  #distance = 0;

  constructor({ el, transformel = el, directions = {} }: SwipeOptions) {
    this.#touchTargets = elementsOf(el);
    this.#movedElements = elementsOf(transformel);
    this.#directions = directions;
  }

  init = (): this => {
    const { signal } = this.#listeners;
    for (const element of this.#touchTargets) {
      element.addEventListener("touchstart", this.#begin, { signal, passive: true });
      element.addEventListener("touchmove", this.#move, { signal, passive: false });
      element.addEventListener("touchend", () => this.#end(true), { signal });
      element.addEventListener("touchcancel", () => this.#end(false), { signal });
    }
    return this;
  };

  destroy = (): void => {
    this.#listeners.abort();
    this.destroyed = true;
  };

  /** Moves the element back. */
  clear = (): void => {
    for (const { style } of this.#movedElements) {
      if (!style.transform) continue;
      style.transition = `transform ${RETURN_MS}ms`;
      style.transform = "";
      setTimeout(() => (style.transition = ""), RETURN_MS);
    }
    for (const direction of Object.values(this.#directions!)) direction.positionclbk?.(0);
  };

  #begin = ({ touches }: TouchEvent): void => {
    if (this.#direction) this.#end(false); // a second finger ends the swipe
    const [{ clientX: x, clientY: y }] = touches;
    this.#start = touches.length === 1 ? { x, y } : undefined;
    this.#direction = undefined;
  };

  #move = (event: TouchEvent): void => {
    if (!this.#start || this.#direction === null) return;
    const [{ clientX, clientY }] = event.touches;
    const [x, y] = [clientX - this.#start.x, clientY - this.#start.y];
    const isAcross = Math.abs(x) > Math.abs(y);
    const heading: Direction = isAcross ? (x < 0 ? "left" : "right") : y < 0 ? "up" : "down";
    const name = this.#direction ?? heading;
    const direction = this.#directions![name];
    if (!this.#direction && (!direction || (direction.constraints && !direction.constraints(event)))) {
      this.#direction = null;
      return;
    }
    // otherwise the browser would scroll the page and cancel the touch
    if (event.cancelable) event.preventDefault();
    event.stopPropagation();
    if (heading !== name) return this.#end(false);
    this.#distance = Math.abs(isAcross ? x : y);
    if (this.#distance <= (direction!.trueshold ?? DEFAULT_THRESHOLD)) return;
    this.#direction = name;
    this.#moveElement(name, event);
  };

  #moveElement(name: Direction, event: TouchEvent): void {
    const { positionclbk, basevalue, endmove, distance = 0, clbk } = this.#directions![name]!;
    positionclbk?.(this.#distance, event);
    const sign = name === "left" || name === "up" ? -1 : 1;
    const offset = Math.trunc(sign * this.#distance + (basevalue?.() ?? 0)) || 0;
    const translation = name === "left" || name === "right" ? `${offset}px, 0, 0` : `0, ${offset}px, 0`;
    for (const { style } of this.#movedElements) {
      style.transition = "";
      style.transform = `translate3d(${translation})`;
    }
    if (!endmove || this.#distance <= distance) return;
    clbk?.();
    this.#reset();
  }

  /** `isLifted` is false if the touch was cancelled. */
  #end = (isLifted: boolean): void => {
    const direction = this.#direction && this.#directions![this.#direction];
    const swiped = this.#distance;
    this.#reset();
    if (!direction) return;
    const { clbk, distance } = direction;
    const counts = isLifted || (distance !== undefined && distance < MAX_CANCELLED_DISTANCE);
    if (counts && swiped > (distance ?? 0)) clbk?.();
  };

  /** The rest of the touch is ignored. */
  #reset(): void {
    if (this.#direction) this.clear();
    this.#direction = null;
    this.#distance = 0;
  }
}
