/** The wait for what other nodes are asked. One that never answers holds nobody up twice. */
import { withTimeout } from "../../../shared/lib/timeout.ts";
import { SECOND } from "./times.ts";

const PATIENCE_MS = 4 * SECOND;

export class Hearing {
  /** What is open, in the order in which it will be known. */
  #answers: Promise<boolean>[] = [];
  #areSilent = false;

  /** Each answer tells whether they say anything. */
  follow(answers: Promise<boolean>[]): void {
    this.#answers = answers;
    for (const answer of answers)
      void answer.then((isHeard) => {
        if (isHeard) this.#areSilent = false;
        this.#answers = this.#answers.filter((other) => other !== answer);
      });
  }

  /** Ends with the next answer. False when there is nothing to wait for. */
  async wait(): Promise<boolean> {
    const [next] = this.#answers;
    if (!next || this.#areSilent) return false;
    await withTimeout(next, PATIENCE_MS, "other nodes").catch(() => (this.#areSilent = true));
    return true;
  }
}
