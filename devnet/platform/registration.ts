/** Gives new accounts their first coins: once for each address, after a captcha. */
import { randomInt, randomUUID } from "node:crypto";
import type { Chain } from "./chain.ts";
import { ProxyError } from "./errors.ts";
import { COIN } from "./transactions.ts";

/** Several outputs, so that the account can send a second record before the first one is mined. */
const FIRST_COINS = Array.from({ length: 5 }, () => 0.2 * COIN);
const LETTERS = "ABCDEFGHJKLMNPRSTUVWXYZ";

interface Captcha {
  solution: string;
  solved: boolean;
}

export class Registration {
  /** The solution of every new captcha, for tests. */
  fixedSolution = "";
  readonly #chain: Chain;
  readonly #captchas = new Map<string, Captcha>();
  readonly #paid = new Set<string>();

  constructor(chain: Chain) {
    this.#chain = chain;
  }

  /** Creates a captcha, which replaces an unsolved one with that id. A solved one is returned as it is. */
  createCaptcha(requestedId: unknown) {
    const known = this.#captchas.get(String(requestedId));
    const id = known ? String(requestedId) : randomUUID();
    const captcha = known?.solved ? known : { solution: this.fixedSolution || randomLetters(), solved: false };
    this.#captchas.set(id, captcha);
    return { id, img: drawCaptcha(captcha.solution), done: captcha.solved };
  }

  /** Each captcha allows one attempt. */
  solve(id: unknown, text: unknown) {
    const captcha = this.#captchas.get(String(id));
    if (!captcha) throw new ProxyError("captcha");
    captcha.solved = String(text).trim().toUpperCase() === captcha.solution.toUpperCase();
    if (!captcha.solved) this.#captchas.delete(String(id));
    return { id, done: captcha.solved };
  }

  pay(address: string, captchaId: unknown) {
    if (!this.#captchas.get(String(captchaId))?.solved) throw new ProxyError("captcha");
    if (this.#paid.has(address)) throw new ProxyError("uniq");
    this.#paid.add(address);
    this.#captchas.delete(String(captchaId));
    return { txid: this.#chain.pay(address, FIRST_COINS) };
  }
}

const randomLetters = () => Array.from({ length: 5 }, () => LETTERS[randomInt(LETTERS.length)]).join("");

function drawCaptcha(text: string): string {
  const letters = [...text].map((letter, i) => {
    const turn = randomInt(-25, 26);
    return `<text x="${24 + i * 32}" y="46" transform="rotate(${turn} ${24 + i * 32} 40)">${letter}</text>`;
  });
  const style = 'font-family="monospace" font-size="34" text-anchor="middle" fill="#345"';
  return `<svg xmlns="http://www.w3.org/2000/svg" width="180" height="70" viewBox="0 0 180 70"><g ${style}>${letters.join("")}</g></svg>`;
}
