/** Makes the page's title blink, so that the user notices it among other tabs. */
import { decodeEntities } from "../../lib/format";
import type { Host } from "../host";

const BLINK_MS = 700;

export class TitleManager {
  readonly #app: Pick<Host, "meta">;
  #originalTitle?: string;
  #timer?: ReturnType<typeof setInterval>;

  constructor(app: Pick<Host, "meta">) {
    this.#app = app;
  }

  add = (html: string): void => {
    const text = decodeEntities(html);
    clearInterval(this.#timer);
    this.#originalTitle ??= document.title || this.#app.meta?.fullname || "";
    let isShown = false;
    this.#timer = setInterval(() => {
      isShown = !isShown;
      document.title = isShown ? text : this.#originalTitle!;
    }, BLINK_MS);
  };

  clear = (): void => {
    clearInterval(this.#timer);
    if (this.#originalTitle) document.title = this.#originalTitle;
    this.#originalTitle = undefined;
  };
}
