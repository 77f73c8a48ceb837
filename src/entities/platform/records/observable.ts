import type { OnChange } from "./fields";

/** A record whose changes several views can follow. Each sets a callback under its own name in `on.change`. */
export abstract class Observable {
  on: Record<string, Record<string, OnChange>> = { change: {} };

  protected readonly changed: OnChange = (name, value) => {
    for (const listener of Object.values(this.on.change ?? {})) listener(name, value);
  };

  off(name: string): void {
    delete this.on[name];
  }
}
