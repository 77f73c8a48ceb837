import type { Chain } from "./chain.ts";

const EMPTY_BLOCK_INTERVAL_MS = 60_000;

/** Mines a block shortly after each transaction, and at least every minute. */
export class Miner {
  readonly #chain: Chain;
  readonly #delay: number;
  #afterTransaction?: NodeJS.Timeout;
  #everyMinute?: NodeJS.Timeout;

  constructor(chain: Chain, delay: number) {
    this.#chain = chain;
    this.#delay = delay;
    chain.onTransaction = () => this.#schedule();
  }

  start(): void {
    this.#everyMinute ??= setInterval(() => this.#chain.mine(), EMPTY_BLOCK_INTERVAL_MS).unref();
    if (this.#chain.hasPending) this.#schedule();
  }

  stop(): void {
    clearInterval(this.#everyMinute);
    clearTimeout(this.#afterTransaction);
    this.#everyMinute = undefined;
    this.#afterTransaction = undefined;
  }

  #schedule(): void {
    if (!this.#everyMinute) return;
    this.#afterTransaction ??= setTimeout(() => {
      this.#afterTransaction = undefined;
      if (this.#chain.hasPending) this.#chain.mine();
    }, this.#delay).unref();
  }
}
