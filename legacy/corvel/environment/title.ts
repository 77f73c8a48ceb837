/** Changes the page's title to and fro, to be seen among other tabs. */
import { decodeEntities } from "../../lib/format";
import type { Host } from "../host";

const BLINK_MS = 700;

export class TitleManager {
  readonly #app: Pick<Host, "meta">;
  #saved?: string;
  #timer?: ReturnType<typeof setInterval>;

  constructor(app: Pick<Host, "meta">) {
    this.#app = app;
  }

  add = (html: string): void => {
    const text = decodeEntities(html);
    clearInterval(this.#timer);
    this.#saved ??= document.title || this.#app.meta?.fullname || "";
    let isShown = false;
    this.#timer = setInterval(() => {
      isShown = !isShown;
      document.title = isShown ? text : this.#saved!;
    }, BLINK_MS);
  };

  clear = (): void => {
    clearInterval(this.#timer);
    if (this.#saved) document.title = this.#saved;
    this.#saved = undefined;
  };
}
