/** Keeps the height and the clock offset of the chain up to date in the platform object. */
import { asRecord } from "#entities/platform/nodeFields";
import { readNodeInfo } from "#entities/platform/node/nodeInfo";
import { BlockHeight } from "#entities/platform/node/blockHeight";
import { chainClockOffset } from "#entities/platform/node/chainTime";
import { pretry } from "#entities/platform/lib/waiting";
import { callBack, type Done } from "../../callbacks";
import type { Platform } from "../../platform";
import { writeText, readText } from "../../localStorage";

const CACHE_MS = 10_000;
const HEIGHT_TIMEOUT_MS = 30_000;
const KEY = "lastblock";

export class NodeTime {
  readonly #platform: Platform;
  readonly #verifiedHeight: BlockHeight;
  #updating?: Promise<void>;
  #waiting?: Promise<void>;

  constructor(platform: Platform) {
    this.#platform = platform;
    this.#verifiedHeight = new BlockHeight({
      rpc: (...call) => platform.app.api.rpc(...call),
      get: { proxies: () => platform.app.api.get.proxies() },
    });
  }

  info = (done?: Done<object>): void => callBack(this.#platform.app.api.rpc("getnodeinfo").then(asRecord), done);

  time = (done?: Done): void => callBack(this.timepr(), done);

  timepr = async (): Promise<void> => {
    const last = this.#platform.lasttimecheck;
    if (last && Date.now() - last.getTime() < CACHE_MS) return;
    this.#updating ??= this.#update().finally(() => (this.#updating = undefined));
    await this.#updating;
  };

  /** Waits until the height is known. All callers share one timer. */
  height = async (): Promise<number> => {
    this.#waiting ??= pretry(() => this.#platform.currentBlock, 20, HEIGHT_TIMEOUT_MS).finally(
      () => (this.#waiting = undefined),
    );
    await this.#waiting;
    if (!this.#platform.currentBlock) throw "currentBlock is empty";
    return this.#platform.currentBlock;
  };

  /** Verifies a height that a single proxy reported, and returns the height to use. */
  verifyHeight = (height: number): Promise<number> => this.#verifiedHeight.verify(height);

  async #update(): Promise<void> {
    const platform = this.#platform;
    const requestedAt = Date.now();
    const { time, height } = readNodeInfo(await platform.app.api.rpc("getnodeinfo"));
    platform.currentBlock = (await this.verifyHeight(height)) || Number(readText(KEY)) || 0;
    writeText(KEY, String(platform.currentBlock));
    if (!time) return void (platform.timeDifference = 0);
    const offset = await chainClockOffset(platform.app.api, time, requestedAt, platform.timeDifference);
    const now = new Date();
    platform.lasttimecheck = now;
    platform.timeDifference = offset;
    platform.timeDifferenceTimeZone = offset - now.getTimezoneOffset() * 60;
  }
}
